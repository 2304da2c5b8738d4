import { careFrom } from '../../shared/care.ts';
import type { WindowScript } from '../../shared/own-window.ts';
import type { AllowDevice } from './contract.ts';
import './page.css';

const allowDevice: WindowScript<AllowDevice> = ({ given: { label, code }, close }) => {
  const get = (id: string) => document.getElementById(id)!;
  const isMeant = careFrom(0);
  get('label').textContent = label;
  get('code').textContent = code;
  get('deny').onclick = () => close('deny');
  get('grant').onclick = ({ timeStamp }) => {
    if (isMeant(timeStamp)) close('grant');
  };
  get('deny').focus();
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') close('deny');
  });
};
export default allowDevice;

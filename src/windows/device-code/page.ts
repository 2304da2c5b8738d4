import type { WindowScript } from '../../shared/own-window.ts';
import type { DeviceCode } from './contract.ts';
import './page.css';

const deviceCode: WindowScript<DeviceCode> = ({ given: { code, place }, say, close }) => {
  document.getElementById('place')!.textContent = place;
  document.getElementById('code')!.textContent = code;
  const open = document.getElementById('open')!;
  open.onclick = () => say('open');
  open.focus();
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') close();
  });
};
export default deviceCode;

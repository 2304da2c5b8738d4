/** Reads and fills the login of a page, at the user's word. */
import type { LoginAnswer, LoginOrder } from '../../shared/page-logins.ts';
import type { PageScripts } from '../../shared/page-scripts.ts';
import { asksForLogin, newPasswordFields, sameOriginLoginFields, setValue, signupField } from '../passwords/fields.ts';
import { pageTitle } from '../passwords/typed.ts';

const run: PageScripts['login-page'] = (order) => {
  // The page may have become another one since the user was asked.
  if (window.top !== window || location.protocol !== 'https:' || origin !== order.origin) return null;
  if (order.do === 'find') return asksForLogin() ? {} : null;
  return order.do === 'read' || order.do === 'fill' ? withLogin(order) : withNew(order);
};
export default run;

function withLogin(order: LoginOrder & { do: 'read' | 'fill' }): LoginAnswer | null {
  const fields = sameOriginLoginFields();
  if (!fields) return null;
  const { username, password } = fields;
  if (order.do === 'read')
    return password.value ? { username: username?.value ?? '', password: password.value, title: pageTitle() } : null;
  const usernameFilled = username !== null && order.username !== '';
  if (usernameFilled) setValue(username, order.username);
  setValue(password, order.password);
  password.focus();
  return { usernameFilled };
}

function withNew(order: LoginOrder & { do: 'find-new' | 'fill-new' }): LoginAnswer | null {
  const field = order.focused ? signupField() : undefined;
  const fields = field === null ? null : newPasswordFields(field);
  if (!fields) return null;
  const { username, password, confirmations } = fields;
  if (order.do === 'find-new') return { username: username?.value ?? '', title: pageTitle() };
  for (const each of [password, ...confirmations]) setValue(each, order.password);
  password.focus();
  return { fieldsFilled: 1 + confirmations.length };
}

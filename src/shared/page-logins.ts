/** What pages and the main process tell each other about logins, on channels that the page cannot reach. */

/** A login was sent off, as it seems. What the page does then shows whether it was one, and the right one. null: it was none, after all. */
export const LOGIN_TYPED = 'passwords:typed';
/** The page has taken the login that was typed last: its password field is gone. */
export const LOGIN_TAKEN = 'passwords:taken';
/** A name without a password, which the next page may ask for. */
export const NAME_TYPED = 'passwords:name';
/** True: the user is in a field for a new password; false: no longer. */
export const SIGNUP_FIELD = 'passwords:signup-field';

export type TypedLogin = {
  username: string;
  password: string;
  title: string;
  /** The password before, where the form changes one. */
  oldPassword: string;
  /** What the page calls the field of the password. */
  fieldName: string;
};

/** Each does nothing, and answers null, unless the page is of this origin and has the fields. */
export type LoginOrder = {
  origin: string;
} /** Whether the page asks for the login again that was typed into such a field. */ & (
  | { do: 'find'; fieldName: string; path: string }
  | { do: 'read' }
  | { do: 'fill'; username: string; password: string }
  /** `focused`: only the field that the user is in, and only if it is for a new password. */
  | { do: 'find-new'; focused: boolean }
  | { do: 'fill-new'; focused: boolean; password: string }
);
export type LoginAnswer<Order extends LoginOrder = LoginOrder> = {
  find: Record<string, never>;
  read: { username: string; password: string; title: string };
  fill: { usernameFilled: boolean };
  'find-new': { username: string; title: string };
  'fill-new': { fieldsFilled: number };
}[Order['do']];

/** What pages and the main process tell each other about logins, on channels that the page cannot reach. */

/**
 * A login seems to have been submitted. What the page does next shows whether it was one, and whether it was correct. Null: it was not a
 * login after all.
 */
export const LOGIN_TYPED = 'passwords:typed';
/** The page has accepted the login typed last: its password field is gone. */
export const LOGIN_TAKEN = 'passwords:taken';
/** A name without a password, which the next page may ask for, and whether it was typed into a login. */
export const NAME_TYPED = 'passwords:name';
/** True: the user is in a field for a new password; false: no longer. */
export const SIGNUP_FIELD = 'passwords:signup-field';

export type TypedLogin = {
  username: string;
  password: string;
  /** The password is what someone typed or pasted, not what a script of the page put there. */
  byHand: boolean;
  title: string;
  /** The previous password, if the form changes one. */
  oldPassword: string;
  /** The page's name for the password field. */
  fieldName: string;
};

/** Each order does nothing and returns null unless the page has this origin and the fields. */
export type LoginOrder = {
  origin: string;
} /** Whether the page asks for the login again that was typed into such a field. */ & (
  | { do: 'find'; fieldName: string; path: string }
  | { do: 'read' }
  | { do: 'fill'; username: string; password: string }
  /** `focused`: only the focused field, and only if it is for a new password. */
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

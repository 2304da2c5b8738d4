/** What to do where passwords cannot be stored, since the system's keyring does not answer. `subject` begins the sentence. */
export const keyringAdvice = (subject: string, isLinux: boolean): string =>
  `${subject} are encrypted with a key from your system’s keyring${
    isLinux
      ? '. Install one, such as gnome-keyring, or unlock yours, then restart the browser.'
      : ', which did not answer. Unlock it, then restart the browser.'
  }`;

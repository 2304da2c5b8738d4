/** What to do where passwords cannot be stored, since the system's keyring does not answer. `subject` begins the sentence. */
export const keyringAdvice = (subject: string, isLinux: boolean): string =>
  `${subject} are encrypted with a key from your system’s keyring${
    isLinux
      ? '. Install one, such as gnome-keyring, or unlock yours, and start the browser again.'
      : ', which did not answer. Unlock it and start the browser again.'
  }`;

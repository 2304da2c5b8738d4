const MB = 1_048_576;

/** "11.8 MB"; uses kB if it would show "0.0 MB". */
export const fileSize = (bytes: number): string =>
  bytes > 0 && bytes < MB / 10 ? `${Math.ceil(bytes / 1024)} kB` : `${(bytes / MB).toFixed(1)} MB`;

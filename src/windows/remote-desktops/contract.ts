/** Whether the user's other devices may work on this computer, and what they call it. */
export type RemoteDesktops = {
  name: 'remote-desktops';
  given: {
    hostEnabled: boolean;
    deviceLabel: string;
    /** Origins that work here right now. */
    activeHosts: string[];
  };
  says: { 'allow-host': [allowed: boolean]; 'name-device': [label: string] };
  hears: Record<string, never>;
  answer: never;
};

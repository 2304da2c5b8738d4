/** Whether the user's other devices may work on this computer, and what they call it. */
export type RemoteDesktops = {
  name: 'remote-desktops';
  given: {
    hostEnabled: boolean;
    deviceLabel: string;
    /** Apps on other devices that are currently connected. */
    activeHosts: string[];
  };
  says: { 'allow-host': [allowed: boolean]; 'name-device': [label: string] };
  hears: { hosts: [activeHosts: string[]] };
  answer: never;
};

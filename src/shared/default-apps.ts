import type { Settings } from './settings.ts';

export type DefaultApp = { appId: string; title: string; origin: string };

/** The web apps that a new dock starts with, in order. Each has its icon at its origin followed by "icon.png". */
export const defaultApps = (settings: Settings): DefaultApp[] => {
  const { host } = new URL(settings.serviceOrigin);
  return [
    { appId: 'quib-chat', title: 'Chat', origin: settings.chatUrl },
    { appId: 'quib-notes', title: 'Notes', origin: `https://notes.${host}/` },
    { appId: 'quib-tasks', title: 'Tasks', origin: `https://tasks.${host}/` },
    { appId: 'quib-calendar', title: 'Calendar', origin: `https://calendar.${host}/` },
    { appId: 'quib-drawings', title: 'Drawings', origin: `https://drawings.${host}/` },
  ];
};

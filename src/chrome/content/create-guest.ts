import { createContext } from 'react';
import { createGuestView } from './guest-element.ts';
import type { CreateGuestView } from './guest-view.ts';

/** Creates pages for the frame; fake ones where there is no engine. */
export const CreateGuest = createContext<CreateGuestView>(createGuestView);

import { createContext } from 'react';
import { createGuestView } from './guest-element.ts';
import type { CreateGuestView } from './guest-view.ts';

/** How the frame makes pages; made-up ones where there is no engine for them. */
export const CreateGuest = createContext<CreateGuestView>(createGuestView);

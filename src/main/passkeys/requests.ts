/** What a page sends is taken apart here; whatever is missing or of another kind counts as not said. */
import type { PasskeyCreateRequest, PasskeyGetRequest } from '../../shared/passkeys.ts';
import { fields } from '../shell/index.ts';

/** The rest of what the standard lets a page wish for changes nothing here. */
export type CreateWish = Pick<PasskeyCreateRequest, 'rpId' | 'user' | 'excludeCredentials'> & {
  /** The kinds of keys that the site takes. */
  algorithms: number[];
};
export type GetWish = Pick<PasskeyGetRequest, 'rpId' | 'clientDataJSON' | 'allowCredentials'>;

export function createWishOf(payload: unknown): CreateWish {
  const sent = fields(payload);
  const user = fields(sent.user);
  return {
    rpId: text(sent.rpId),
    user: { id: text(user.id), name: text(user.name), displayName: text(user.displayName) },
    algorithms: list(sent.pubKeyCredParams).map((entry) => Number(fields(entry).alg)),
    excludeCredentials: list(sent.excludeCredentials).map(text),
  };
}

export function getWishOf(payload: unknown): GetWish {
  const sent = fields(payload);
  return {
    rpId: text(sent.rpId),
    clientDataJSON: text(sent.clientDataJSON),
    allowCredentials: list(sent.allowCredentials).map(text),
  };
}

export const text = (value: unknown): string => (typeof value === 'string' ? value : '');
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The buttons of extensions, as the tool row draws them. */
import type { ExtensionListState } from '../../shared/records.ts';

export type ActionViewModel = {
  bundleId: string;
  name: string;
  title: string;
  badgeText: string;
  badgeColor: string;
  /** The icon's path within the extension; null if it has none. */
  iconPath: string | null;
  popupUrl: string | null;
};

export const DEFAULT_BADGE_COLOR = '#d33';
const BADGE_MAX = 4;

export const resourceUrl = (bundleId: string, path: string | null): string | null =>
  path ? `quib-ext://${bundleId}/${path.replace(/^\/+/, '')}` : null;

/** What an extension has set overrides its manifest; an empty icon or popup means that it wants none. */
export function actionViewModels({ installed, states, manifests }: ExtensionListState): ActionViewModel[] {
  return installed
    .filter(({ enabled }) => enabled)
    .map(({ id, name }) => {
      const [state, manifest] = [states[id], manifests[id]];
      return {
        bundleId: id,
        name,
        title: state?.title || manifest?.defaultTitle || name,
        badgeText: (state?.badgeText ?? '').slice(0, BADGE_MAX),
        badgeColor: state?.badgeColor || DEFAULT_BADGE_COLOR,
        iconPath: (state?.icon ?? manifest?.defaultIcon) || null,
        popupUrl: resourceUrl(id, state?.popup ?? manifest?.defaultPopup ?? null),
      };
    });
}

/** What the environment says of the program for projects. */

export type ProjectSettings = {
  /** The first script of the sidecar, which serves the client; "" when nobody has named one. */
  sidecar: string;
  /** The only sites that the sidecar may look into while it learns its way through them. */
  providerHosts: string[];
};

const PROVIDERS = ['dash.cloudflare.com', 'console.neon.tech', 'dashboard.render.com', 'cloud.synadia.com'];

export const readProjectSettings = (env: Record<string, string | undefined>): ProjectSettings => ({
  sidecar: env.QUIB_SIDECAR ?? '',
  providerHosts: env.QUIB_PROVIDER_HOSTS?.split(',').map((host) => host.trim()) ?? PROVIDERS,
});

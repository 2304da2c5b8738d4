/** What the environment says of the program for projects. */

export type ProjectSettings = {
  /** The entry script of the sidecar, which serves the client; "" if none is set. */
  sidecar: string;
  /** The only sites that the sidecar may inspect while it learns how to navigate them. */
  providerHosts: string[];
};

const PROVIDERS = ['dash.cloudflare.com', 'console.neon.tech', 'dashboard.render.com', 'cloud.synadia.com'];

export const readProjectSettings = (env: Record<string, string | undefined>): ProjectSettings => ({
  sidecar: env.QUIB_SIDECAR ?? '',
  providerHosts: env.QUIB_PROVIDER_HOSTS?.split(',').map((host) => host.trim()) ?? PROVIDERS,
});

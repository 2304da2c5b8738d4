/** Owns what web apps may do with this machine: asks the user for what is missing, keeps the answer, and fetches the tools. */
import type { CapabilityRequest, OriginGrant } from '../../shared/grants.ts';
import type { AuditLog } from './audit.ts';
import { CapabilityGate } from './capability-gate.ts';
import { type GrantSnapshot, GrantStore, type PermissionDecision } from './grant-store.ts';

export type PromptRequest = { origin: string; decision: PermissionDecision };

export type GrantPersistence = { load(): unknown; save(snapshot: GrantSnapshot): void };

export type BrowserDaemonConfig = {
  baseDir: string;
  bundledBinaries: readonly string[];
  /** They get what they ask for without a question. */
  trustedOrigins?: readonly string[];
  prompt(request: PromptRequest): Promise<boolean>;
  /** Fetches what is missing of these tools; a `ToolInstallError` names those that could not be had. */
  ensureBinary?(origin: string, names: readonly string[]): Promise<void>;
  /** False when the user did not sign in to the code host. */
  ensureGithubAuth?(): Promise<boolean>;
  audit?: AuditLog;
  persistence?: GrantPersistence;
};

export class PermissionRequestDenied extends Error {
  override name = 'PermissionRequestDenied';
  readonly origin: string;
  constructor(origin: string) {
    super(`permission request denied by user for ${origin}`);
    this.origin = origin;
  }
}

export class ToolInstallError extends Error {
  override name = 'ToolInstallError';
  readonly tools: readonly string[];
  constructor(tools: readonly string[], cause: unknown) {
    super(`[binaries] install failed for ${tools.join(', ')}: ${textOf(cause)}`, { cause });
    this.tools = tools;
  }
}

export class BrowserDaemon {
  readonly store: GrantStore;
  readonly gate: CapabilityGate;
  readonly #config: BrowserDaemonConfig;
  /** By origin, or by the name of an install that nobody asked for. */
  readonly #installing = new Map<string, Promise<void>>();
  readonly #failedTools = new Map<string, Map<string, string>>();
  /** One question at a time for each app; the rest waits for its answer. */
  readonly #asking = new Map<string, Promise<unknown>>();

  constructor(config: BrowserDaemonConfig) {
    const { baseDir, bundledBinaries, audit, trustedOrigins = [] } = config;
    this.#config = config;
    this.store = new GrantStore({ trustedOrigins });
    this.gate = new CapabilityGate({ store: this.store, baseDir, bundledBinaries, audit });
  }

  load(): void {
    const snapshot = this.#config.persistence?.load();
    if (snapshot) this.store.restore(snapshot);
  }

  /**
   * What the app holds afterwards. Whoever asks a hundred times at once is answered by one question: the others look again
   * when it is settled, and one "no" counts for all that waited.
   */
  async requestPermissions(origin: string, request: CapabilityRequest): Promise<OriginGrant> {
    if (!this.store.evaluate(origin, request).alreadyHeld) {
      const before = this.#asking.get(origin);
      const mine = (async () => {
        await before;
        await this.#ask(origin, request);
      })();
      this.#asking.set(origin, mine);
      try {
        await mine;
      } finally {
        if (this.#asking.get(origin) === mine) this.#asking.delete(origin);
      }
    }
    await this.#fetchTools(origin, request.process ?? []);
    return this.store.query(origin);
  }

  revokePermissions(origin: string): void {
    this.store.revoke(origin);
    this.#persist();
  }

  isInstalling(origin: string): boolean {
    return this.#installing.has(origin);
  }

  /** Why a tool could not be fetched for this app; the next request tries again. */
  installFailure(origin: string, tool: string): string | null {
    return this.#failedTools.get(origin)?.get(tool) ?? null;
  }

  /** When every install that runs now has ended, however it did. */
  async whenAllReady(): Promise<void> {
    await Promise.all(this.#installing.values());
  }

  /** For an install that belongs to no request. */
  trackInstall(key: string, install: Promise<unknown>): void {
    const settled = install.then(
      () => {},
      () => {},
    );
    this.#installing.set(key, settled);
    void settled.then(() => {
      if (this.#installing.get(key) === settled) this.#installing.delete(key);
    });
  }

  async #ask(origin: string, request: CapabilityRequest): Promise<void> {
    const decision = this.store.evaluate(origin, request);
    if (decision.alreadyHeld) return;
    const { prompt, ensureGithubAuth, audit } = this.#config;
    const allowed =
      (this.store.isTrusted(origin) || (await prompt({ origin, decision }))) &&
      (!decision.delta.github || !ensureGithubAuth || (await ensureGithubAuth()));
    audit?.({ origin, use: 'request', subject: JSON.stringify(decision.delta), allowed });
    if (!allowed) throw new PermissionRequestDenied(origin);
    this.store.grant(origin, decision.delta);
    this.#persist();
  }

  #persist(): void {
    this.#config.persistence?.save(this.store.snapshot());
  }

  /** A tool that cannot be had does not undo the user's "yes": starting it says why it is missing. */
  async #fetchTools(origin: string, names: readonly string[]): Promise<void> {
    const { ensureBinary } = this.#config;
    if (names.length === 0 || !ensureBinary) return;
    const install = Promise.resolve()
      .then(() => ensureBinary(origin, names))
      .then(
        () => this.#noteFailures(origin, names, [], ''),
        (error: unknown) => {
          const failed = error instanceof ToolInstallError ? error.tools : names;
          console.error(`[binaries] ensure-on-grant failed for ${origin}: ${textOf(error)}`);
          this.#noteFailures(origin, names, failed, textOf(error));
        },
      );
    this.trackInstall(origin, install);
    await install;
  }

  #noteFailures(origin: string, tried: readonly string[], failed: readonly string[], reason: string): void {
    const own = this.#failedTools.get(origin) ?? new Map<string, string>();
    for (const name of tried) own.delete(name);
    for (const name of failed) own.set(name, reason);
    if (own.size > 0) this.#failedTools.set(origin, own);
    else this.#failedTools.delete(origin);
  }
}

const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

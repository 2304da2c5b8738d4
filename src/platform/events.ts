/** A typed list of listeners. One listener that throws does not keep the others from hearing the event. */
export type Unlisten = () => void;
export type EventMap = Record<string, unknown[]>;

export interface Source<Events extends EventMap> {
  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): Unlisten;
  once<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): Unlisten;
}

export class Emitter<Events extends EventMap> implements Source<Events> {
  readonly #listeners = new Map<keyof Events, Set<(...args: unknown[]) => void>>();

  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): Unlisten {
    const entry = (...args: unknown[]) => listener(...(args as Events[Name])); // a listener added twice is called twice
    const set = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, set);
    set.add(entry);
    return () => void set.delete(entry);
  }

  once<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): Unlisten {
    const off = this.on(name, (...args) => {
      off();
      listener(...args);
    });
    return off;
  }

  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void {
    for (const listener of [...(this.#listeners.get(name) ?? [])]) {
      try {
        listener(...args);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        }); // reaches the process's own error handler
      }
    }
  }

  /** Removes all listeners. */
  silence(): void {
    this.#listeners.clear();
  }
}

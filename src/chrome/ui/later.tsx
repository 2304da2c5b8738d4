/** Parts of the frame that are not needed for its first picture. They are loaded when they are needed, or earlier in an idle moment. */
import { Component, type ComponentType, type ReactNode, use } from 'react';

/** How long after startup the window loads these parts. The first page has mostly loaded by then. */
const START_MS = 3000;

const loads: (() => Promise<unknown>)[] = [];

export function later<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  let Part: ComponentType<Props> | undefined;
  let loading: Promise<void> | undefined;
  const start = () =>
    (loading ??= load().then((loaded) => {
      Part = loaded;
    }));
  loads.push(start);
  return function Later(props) {
    if (!Part) use(start());
    return Part && <Part {...props} />;
  };
}

/** Loads the code of panels and dialogs when idle. Returns a function that cancels this. */
export function loadWhenIdle(): () => void {
  let idle = 0;
  const next = () => {
    const start = loads.shift();
    if (start) void start().then(() => (idle = requestIdleCallback(next)));
  };
  const timer = setTimeout(() => {
    idle = requestIdleCallback(next);
  }, START_MS);
  return () => {
    clearTimeout(timer);
    cancelIdleCallback(idle);
  };
}

/** Shows a fallback if a part can't be loaded. Missing files, as after an update, must not take down the entire frame. */
export class IfFails extends Component<{ show: ReactNode; children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };
  static getDerivedStateFromError = () => ({ failed: true });
  override render() {
    return this.state.failed ? this.props.show : this.props.children;
  }
}

// Not `lazy`: a suspended boundary is revealed no sooner than 300 ms later, and a panel inside a pane would wait twice.

import { type ComponentType, type FunctionComponent, useSyncExternalStore } from 'react';

/** A component that loads on first use. It draws nothing until then; a failure to load reaches the next boundary. */
export function surface<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
): FunctionComponent<Props> {
  let outcome: { View: ComponentType<Props> } | { failure: unknown } | undefined;
  let loading: Promise<unknown> | undefined;

  const onLoaded = (listener: () => void) => {
    let isWanted = true;
    loading ??= load().then(
      (unit) => (outcome = { View: unit[name] }),
      (failure: unknown) => (outcome = { failure }),
    );
    void loading.then(() => isWanted && listener());
    return () => {
      isWanted = false;
    };
  };

  return function LazySurface(props) {
    const loaded = useSyncExternalStore(onLoaded, () => outcome);
    if (loaded && 'failure' in loaded) throw loaded.failure;
    return loaded && <loaded.View {...props} />;
  };
}

import { type ComponentType, createContext, use, useEffect, useMemo, useState } from 'react';
import { type Extension, type ExtensionPoint, extensionPoint, valuesOf } from '#shared/extension-point.ts';
import { Failed } from '../ui/pages/states.tsx';

export { type Extension, extensionPoint };

export const ExtensionsContext = createContext<readonly Extension[]>([]);

/** Returns what the features added to a point, in the order of the feature list. */
export function useExtensions<Value>(point: ExtensionPoint<Value>): readonly Value[] {
  const all = use(ExtensionsContext);
  return useMemo(() => valuesOf(point, all), [all, point]);
}

/** A component that a feature contributes. Use `load` unless the first paint needs it. */
export type Slot<Props = object> = LazySlot<Props> | { Component: ComponentType<Props> };
type LazySlot<Props> = { load: () => Promise<ComponentType<Props>> };

/** Renders every component that was added to a point. */
export function Slots<Props extends object>({
  point,
  props,
}: {
  point: ExtensionPoint<Slot<Props>>;
  props: Props;
}) {
  return useExtensions(point).map((slot, index) => <SlotContent key={index} slot={slot} props={props} />);
}

const loadedComponents = new WeakMap<object, unknown>();

/** Renders one slot. It avoids Suspense, which would hold back even a preloaded component. */
export function SlotContent<Props extends object>({ slot, props }: { slot: Slot<Props>; props: Props }) {
  const [outcome, setOutcome] = useState<{ error?: Error }>({});
  const Component =
    'Component' in slot ? slot.Component : (loadedComponents.get(slot) as ComponentType<Props> | undefined);
  useEffect(() => {
    if (Component || !('load' in slot)) return;
    const load = () =>
      loadSlot(slot).then(
        () => setOutcome({}),
        (error) => setOutcome({ error }),
      );
    // Asking for its files takes a moment, in which the page around it can be painted already.
    const timer = setTimeout(load);
    return () => clearTimeout(timer);
  }, [slot, Component]);
  if (Component) return <Component {...props} />;
  return outcome.error ? <Failed error={outcome.error} retry={() => location.reload()} /> : null;
}

export const isLazy = (value: object): value is { load(): Promise<unknown> } => 'load' in value;

/** What these contributions have loaded, unless one is still to come. */
export function loadedAhead<Value>(slots: readonly { load(): Promise<Value> }[]): Value[] | undefined {
  return slots.every((slot) => loadedComponents.has(slot))
    ? slots.map((slot) => loadedComponents.get(slot) as Value)
    : undefined;
}

/** Loads a contribution ahead, so that it is drawn together with its page. */
export async function loadSlot(slot: { load(): Promise<unknown> }): Promise<void> {
  loadedComponents.set(slot, await slot.load());
}

/** A place where later features add something to a host, without the host importing them. */
export interface ExtensionPoint<Value> {
  /** Returns an entry for the `extensions` of a manifest. */
  add(value: Value): Extension;
}

export interface Extension {
  point: object;
  value: unknown;
}

export function extensionPoint<Value>(): ExtensionPoint<Value> {
  const point: ExtensionPoint<Value> = { add: (value) => ({ point, value }) };
  return point;
}

/** Returns the values that were added to a point, in the order of the feature list. */
export const valuesOf = <Value>(point: ExtensionPoint<Value>, all: readonly Extension[]): Value[] =>
  all.filter((extension) => extension.point === point).map(({ value }) => value as Value);

/** `Map.groupBy`, whose type doesn't tell that a group has an item. */
export const groupBy = <Item, Key>(
  items: Iterable<Item>,
  keyOf: (item: Item) => Key,
): Map<Key, [Item, ...Item[]]> => Map.groupBy(items, keyOf) as Map<Key, [Item, ...Item[]]>;

/** Like `groupBy`, without the keys. */
export const groupsOf = <Item>(
  items: Iterable<Item>,
  keyOf: (item: Item) => unknown,
): [Item, ...Item[]][] => [...groupBy(items, keyOf).values()];

/** Tells records apart that have no number of their own, such as two visits of one moment: by their order. */
export function distinctReferences(): (key: string) => string {
  const seen = new Map<string, number>();
  return (key) => {
    const count = (seen.get(key) ?? 0) + 1;
    seen.set(key, count);
    return count === 1 ? key : `${key} ${count}`;
  };
}

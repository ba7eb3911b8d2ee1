/** An answer as a table: "ehr.read", "true". A list's items are numbered from 0. */
export function flattenAccessRights(answer: unknown): { path: string; value: string }[] {
  // Keyed by path, so the first value of a path stays: {"a.b": 1, a: {b: 2}} gives one row, "a.b"
  // with "1".
  const rows = new Map<string, string>();
  const visit = (value: unknown, path: string) => {
    // An empty list or object falls through to the last branch and becomes a row with an empty
    // value.
    if (Array.isArray(value) && value.length)
      for (const [index, item] of value.entries()) visit(item, `${path}[${index}]`);
    else if (typeof value === 'object' && value !== null && Object.keys(value).length)
      for (const [name, inner] of Object.entries(value)) visit(inner, path ? `${path}.${name}` : name);
    else if (!rows.has(path)) rows.set(path, typeof value === 'object' ? '' : String(value ?? ''));
  };
  visit(answer, '');
  // A bare value has the path '' and gives no row.
  return [...rows].flatMap(([path, value]) => (path ? { path, value } : []));
}

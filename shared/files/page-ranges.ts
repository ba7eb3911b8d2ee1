/** Page numbers in ascending order as "1-3, 5". */
export function rangesOf(pages: readonly number[]): string {
  const ranges: [first: number, last: number][] = [];
  for (const page of pages) {
    const last = ranges.at(-1);
    // The tuple is changed in place, so the range in the list grows: 1, 2, 3, 5 gives [1, 3], [5,
    // 5].
    if (last?.[1] === page - 1) last[1] = page;
    else ranges.push([page, page]);
  }
  return ranges.map(([first, last]) => (first === last ? first : `${first}-${last}`)).join(', ');
}

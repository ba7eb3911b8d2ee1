/** The first lines of a letter, within so many characters; null if the whole letter fits, or there is no budget. */
export function letterPreviewLines<Line extends { text: string }>(
  lines: readonly Line[],
  budget: number | undefined,
): Line[] | null {
  if (!budget || budget < 0 || lines.reduce((sum, { text }) => sum + text.length, 0) <= budget) return null;
  const taken: Line[] = [];
  let left = budget;
  for (const line of lines) {
    if (line.text.length > left) {
      const cut = line.text
        .slice(0, left + 1)
        .replace(/\s+\S*$/, '')
        .slice(0, left);
      if (cut) taken.push({ ...line, text: `${cut}…` });
      break;
    }
    taken.push(line);
    left -= line.text.length;
  }
  return taken.slice(0, taken.findLastIndex(({ text }) => text.trim()) + 1);
}

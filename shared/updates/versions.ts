/** Negative if `a` is the older version. Versions are numbers with dots, such as "0.12.3". */
export function compareVersions(a: string, b: string): number {
  const [numbersA, numbersB] = [a, b].map((version) => version.split('.').map(Number));
  const longest = Math.max(numbersA!.length, numbersB!.length);
  for (let index = 0; index < longest; index++) {
    const difference = (numbersA![index] ?? 0) - (numbersB![index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

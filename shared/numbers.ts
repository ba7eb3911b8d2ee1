const formats = new Map<string, Intl.NumberFormat>();

/** Writes a number as people of that language read it, with so many decimals at most and at least. */
export function writeNumber(value: number, locale: string, most: number, least = 0): string {
  const key = `${locale} ${most} ${least}`;
  if (!formats.has(key))
    formats.set(
      key,
      new Intl.NumberFormat(locale, { minimumFractionDigits: least, maximumFractionDigits: most }),
    );
  return formats.get(key)!.format(value);
}

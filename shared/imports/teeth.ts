/**
 * The teeth that a dentist typed into an act's further text, "36, 37" or "11-21", in the form of an act line. Any other
 * text names none.
 */
export function teethIn(text: string | null | undefined): string | null {
  const list = (text ?? '').replace(/^[\s,;/+.-]+|[\s,;/+.-]+$/g, '');
  return /^[1-8]{2}(\s*[-,;/+.\s]\s*[1-8]{2})*$/.test(list)
    ? list.replace(/\s*([-,;/+.\s])\s*/g, '$1')
    : null;
}

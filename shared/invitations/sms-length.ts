/** The GSM 03.38 alphabet, without the escape code. */
const basic = new Set(
  '@£$¥èéùìòÇ\nØø\rÅåΔ_ΦΓΛΩΠΨΣΘΞÆæßÉ !"#¤%&\'()*+,-./0123456789:;<=>?¡ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÑÜ§¿abcdefghijklmnopqrstuvwxyzäöñüà',
);
/** These take the room of two characters. */
const extension = new Set('^{}\\[]~|€\f');

export interface SmsSegmentCount {
  /** In the alphabet that the text needs. */
  length: number;
  singleLimit: 160 | 70;
  segments: number;
  /** The characters that force the whole text into the 16-bit alphabet, each once. */
  nonGsmChars: string[];
}

export function countSmsSegments(text: string): SmsSegmentCount {
  const characters = [...text];
  const nonGsmChars = [...new Set(characters.filter((each) => !basic.has(each) && !extension.has(each)))];
  const isGsm = !nonGsmChars.length;
  const length = isGsm
    ? characters.reduce((sum, each) => sum + (extension.has(each) ? 2 : 1), 0)
    : text.length;
  const [singleLimit, partLimit] = isGsm ? ([160, 153] as const) : ([70, 67] as const);
  const segments = length > singleLimit ? Math.ceil(length / partLimit) : Math.min(length, 1);
  return { length, singleLimit, segments, nonGsmChars };
}

/** What replaces characters that would more than double the price of an SMS. */
const replacements = new Map(
  [
    ['’‘', "'"],
    ['“”«»', '"'],
    ['–—', '-'],
    ['…', '...'],
    ['\u00a0\u202f\u2009\t', ' '],
    ['â', 'a'],
    ['êë', 'e'],
    ['îï', 'i'],
    ['ô', 'o'],
    ['û', 'u'],
    ['ÿ', 'y'],
    ['ç', 'c'],
    ['œ', 'oe'],
    ['Œ', 'OE'],
    ['ÀÂ', 'A'],
    ['ÈÊË', 'E'],
    ['ÎÏ', 'I'],
    ['Ô', 'O'],
    ['ÛÙ', 'U'],
  ].flatMap(([characters, plain]) => [...characters!].map((each) => [each, plain!] as const)),
);

export const hasGsmReplacement = (character: string): boolean => replacements.has(character);
export const toGsmFriendlyText = (text: string): string =>
  [...text].map((each) => replacements.get(each) ?? each).join('');

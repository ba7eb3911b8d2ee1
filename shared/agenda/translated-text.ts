import { type Language, languages } from '../languages.ts';
import type { TranslatedText } from './reasons.ts';

export const hasTextIn = (texts: TranslatedText | null | undefined, language: Language): boolean =>
  Boolean(texts?.[language]?.trim());

export const filledLanguages = (texts: TranslatedText | null | undefined): Language[] =>
  languages.filter((language) => hasTextIn(texts, language));

export const hasText = (texts: TranslatedText | null | undefined): boolean =>
  filledLanguages(texts).length > 0;

/** The first language that is filled is shown where a translation is missing, until another one is chosen. */
export function writeText(texts: TranslatedText, language: Language, text: string): TranslatedText {
  const fallback = texts.fallback ?? (text.trim() ? language : undefined);
  return { ...texts, [language]: text, ...(fallback && { fallback }) };
}

/** Takes over translations for the languages without a text. What somebody typed stays. */
export function fillMissing(texts: TranslatedText, translations: TranslatedText): TranslatedText {
  const found = filledLanguages(translations).filter((language) => !hasTextIn(texts, language));
  return { ...texts, ...Object.fromEntries(found.map((language) => [language, translations[language]])) };
}

/** A text that holds a list has one entry per line. Writing to a line beyond the last adds the lines before it. */
export function writeLine(
  texts: TranslatedText,
  language: Language,
  line: number,
  text: string,
): TranslatedText {
  const lines = linesOf(texts, language);
  while (lines.length < line) lines.push('');
  lines[line] = text;
  return writeText(texts, language, lines.join('\n'));
}

/** Without its last line a language has no text, and can't be shown in place of another. */
export function removeLine(texts: TranslatedText, language: Language, line: number): TranslatedText {
  const lines = linesOf(texts, language).filter((_, index) => index !== line);
  if (lines.length) return writeText(texts, language, lines.join('\n'));
  const { [language]: _, fallback, ...others } = texts;
  return { ...others, ...(fallback && fallback !== language && { fallback }) };
}

export const linesOf = (texts: TranslatedText, language: Language): string[] =>
  texts[language] === undefined ? [] : texts[language].split('\n');

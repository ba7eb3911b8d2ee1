import type { Language } from '#shared/languages.ts';
import { languageNames } from '../../shell/languages.ts';

/** For `useEdit`: names a field, or its text in one language, such as "description.fr". */
export function describeText(field: string, names: Record<string, string>) {
  const end = field.lastIndexOf('.');
  const [text, language] = [field.slice(0, end), field.slice(end + 1)];
  const nameOf = (value: unknown) => languageNames[value as Language];
  return {
    name: names[field] ?? [names[text], nameOf(language)].filter(Boolean).join(' – '),
    show: language === 'fallback' ? nameOf : undefined,
  };
}

/*
 * Turns a birth date into short and long texts for an age in the user's language. `ageOf` splits
 * the age into units with counts, and one helper words these parts twice, once for each length.
 * Whatever else `ageOf` returns is passed on beside the texts.
 */
import type { TFunction } from 'i18next';
import { printedDay } from '#shared/dates.ts';
import { type AgeUnit, ageOf } from '#shared/patients/age.ts';

/**
 * An age in the user's language: `longLabel` is "1 semaine 3 jours", "29 mois" or "37 ans", and `display` the same where
 * room is short. Null without a birth date.
 */
export function formatAge(t: TFunction, birthDate: string | null | undefined) {
  const age = ageOf(birthDate);
  if (!age) return null;
  const { parts, ...counted } = age;
  // The record type asks for a wording for every `AgeUnit`, so a new unit fails to compile here
  // until both lists have it.
  const join = (words: Record<AgeUnit, (count: number) => string>) =>
    parts.map(({ unit, count }) => words[unit](count)).join(' ');
  const display = join({
    hour: (count) => t('age.short.hours', '{{count}} h', { count }),
    day: (count) => t('age.short.days', '{{count}} j', { count }),
    week: (count) => t('age.short.weeks', '{{count}} sem.', { count }),
    month: (count) => t('age.short.months', '{{count}} mois', { count }),
    year: (count) => t('age.short.years', '{{count}} ans', { count }),
  });
  // `count` selects the plural form: 1 gives "1 heure", 3 gives "3 heures".
  const longLabel = join({
    hour: (count) =>
      t('age.hours', {
        count,
        defaultValue_one: '{{count}} heure',
        defaultValue_other: '{{count}} heures',
      }),
    day: (count) =>
      t('age.days', { count, defaultValue_one: '{{count}} jour', defaultValue_other: '{{count}} jours' }),
    week: (count) =>
      t('age.weeks', {
        count,
        defaultValue_one: '{{count}} semaine',
        defaultValue_other: '{{count}} semaines',
      }),
    month: (count) =>
      t('age.months', { count, defaultValue_one: '{{count}} mois', defaultValue_other: '{{count}} mois' }),
    year: (count) =>
      t('age.years', { count, defaultValue_one: '{{count}} an', defaultValue_other: '{{count}} ans' }),
  });
  // `counted` is spread last, so a field of the same name in it would replace one of these.
  return { display, longLabel, birthDateLabel: printedDay(birthDate), ...counted };
}

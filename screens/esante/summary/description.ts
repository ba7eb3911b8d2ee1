/*
 * Turns the path of a summary field into the labels the form shows for it, and gives a way to
 * print its value where the raw one would say little. It walks through the sections and takes the
 * first match.
 */
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { type SummaryField, summarySections } from '#shared/esante/summary/fields.ts';
import { asArray, asObject } from '#shared/json.ts';
import type { Text } from '../../data/text.ts';

/** Names and shows what somebody else changed at the same time. */
export function useDescription() {
  const { t } = useTranslation();
  const joined = (...texts: (Text | undefined)[]) =>
    texts.flatMap((each) => (each ? t(each.key, each.french) : [])).join(' : ');
  // 'data.otherSpecify' is looked up as 'otherSpecify'. A path that no section knows comes back as
  // its bare name, without `show`.
  return (path: string) => {
    const name = path.replace('data.', '');
    const isIt = (field: SummaryField) => (field.name ?? field.choice) === name;
    for (const { title, rows, extra } of summarySections) {
      if (extra?.name === name) return { name: joined(title), show: linesOf };
      for (const { label, fields } of rows) {
        const [first, ...others] = fields.filter(isIt);
        if (!first) continue;
        if (first.name)
          return { name: joined(title, label, first.label), ...(first.isDate && { show: dateText }) };
        const boxes = [first, ...others];
        // Compared as texts, so a stored 2 and '2' find the same box.
        const show = (value: unknown) => joined(boxes.find(({ id }) => String(id) === String(value))?.label);
        return { name: joined(title, label), show };
      }
    }
    return { name };
  };
}

/**
 * What can't be printed as a day is shown as it stands.
 */
const dateText = (value: unknown): string => printedDay(String(value ?? '')) || String(value ?? '');

const linesOf = (value: unknown): string =>
  asArray(value)
    .map((line) => Object.values(asObject(line)).filter(Boolean).join(' · '))
    .join('\n');

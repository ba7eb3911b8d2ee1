/*
 * Asks for a period by two date fields and reports each change on its own, without keeping any
 * state. The order of the days is checked by `isReversed`, which the second field uses for its
 * error and which other forms can use too.
 */
import { useTranslation } from 'react-i18next';
import { DateField } from '../ui/forms/date-field.tsx';
import { FormRow } from '../ui/forms/form-row.tsx';

export interface Period {
  /**
   * Null as long as no day is given.
   */
  from: string | null;
  until: string | null;
}

interface Props {
  period: Period;
  isRequired?: boolean;
  /**
   * Receives only the end that was changed, so the caller has to merge it into its period.
   */
  onChange(changes: Partial<Period>): void;
}

/** The first and the last day, both included. */
export function PeriodFields({ period, isRequired = false, onChange }: Props) {
  const { t } = useTranslation();
  return (
    <FormRow>
      <DateField
        means="last"
        required={isRequired}
        data-autofocus={isRequired || undefined}
        label={t('imports.from', 'Depuis le')}
        value={period.from}
        onChange={(from) => onChange({ from })}
      />
      <DateField
        means="lastOrSoon"
        required={isRequired}
        label={t('imports.until', 'Jusqu’au')}
        error={isReversed(period) && t('imports.beforeStart', 'Avant la date de début')}
        after={period.from ?? undefined}
        value={period.until}
        onChange={(until) => onChange({ until })}
      />
    </FormRow>
  );
}

/**
 * Compares text, which orders days only if both are written year first: « 2024-03-01 » until «
 * 2024-02-28 » is reversed. Equal days are a period of one day, and an open end is never reversed.
 */
export const isReversed = ({ from, until }: Period): boolean => !!from && !!until && from > until;

/*
 * Collects a hospital stay in a dialog and hands it to the caller as one request. The form keeps
 * that request as a single state object, and derives from its two dates the list of days, the
 * counter, the length check and whether it may be submitted. Dates are compared as text, so they
 * must stay in year-month-day order. Changes to the period go through one function, which keeps
 * the end and the chosen replacement days consistent with the start. On submission the request is
 * handed over first and the dialog closed after it.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { DatePicker } from '@mantine/dates';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeTable } from '#shared/billing/codes/cns-codes.ts';
import { searchCodes } from '#shared/billing/codes/code-search.ts';
import { DEFAULT_STAY_KIND, type HospitalStayRequest } from '#shared/billing/hospital-stay.ts';
import { hospitalStayGroups, hospitalStayKinds } from '#shared/billing/hospital-stay-kinds.ts';
import { addDays, daysBetween } from '#shared/dates.ts';
import { isPublicHoliday } from '#shared/public-holidays.ts';
import type { Text as Wording } from '../../../data/text.ts';
import { ChoiceField } from '../../../ui/forms/choice-field.tsx';
import { DateField } from '../../../ui/forms/date-field.tsx';
import { Form } from '../../../ui/forms/form.tsx';
import { FormRow } from '../../../ui/forms/form-row.tsx';
import { Dialog } from '../../../ui/pages/dialog.tsx';
import { CodeField } from '../acts/code-field.tsx';
import classes from '../steps.module.css';
import { stayGroupNames, stayKindNames } from './hospital-stay-names.ts';

interface Props {
  opened: boolean;
  onClose(): void;
  /**
   * Needed only to suggest codes for the replacement days; a code that isn't suggested can still
   * be typed.
   */
  codes: CnsCodeTable;
  /**
   * Called once per submission, just before onClose, with the replacement code already trimmed and
   * in capitals.
   */
  onConfirm(stay: HospitalStayRequest): void;
}

/** Asks for the days of a hospital stay and makes one act per day. */
export function HospitalStayModal({ opened, onClose, ...form }: Props) {
  const { t } = useTranslation();
  return (
    <Dialog
      opened={opened}
      onClose={onClose}
      size="form"
      title={t('hospitalizationModal.title', 'Séjour à l’hôpital')}
    >
      <StayForm onClose={onClose} {...form} />
    </Dialog>
  );
}

/** A longer stay is a mistyped year. */
const LONGEST_STAY = 366;

/**
 * An empty string stands for a date that is not chosen yet, so a new form has no period and can't
 * be submitted. The object is shared by every new form: the handlers copy it and never write into
 * it.
 */
const empty: HospitalStayRequest = {
  seriesValue: DEFAULT_STAY_KIND,
  startDate: '',
  endDate: '',
  admissionDate: null,
  replacementCode: '',
  replacementDates: [],
};

function StayForm({ onClose, codes, onConfirm }: Omit<Props, 'opened'>) {
  const { t, i18n } = useTranslation();
  // A value without a wording is shown as it is, so a kind added to the shared list still appears
  // before it gets a name.
  const nameOf = (name: Wording | undefined, value: string) => (name ? t(name.key, name.french) : value);
  // The order of groups and kinds is that of the shared lists. A kind whose group is not among
  // hospitalStayGroups would not be offered.
  const kinds = hospitalStayGroups.map((group) => ({
    group: nameOf(stayGroupNames[group], group),
    items: hospitalStayKinds
      .filter((kind) => kind.group === group)
      .map(({ value }) => ({ value, label: nameOf(stayKindNames[value], value) })),
  }));
  // Each handler spreads the stay of its own render, so one event must make all its changes in one
  // setStay. A second call in the same event would undo the first.
  const [stay, setStay] = useState(empty);
  const { startDate, endDate, replacementDates } = stay;
  const hasPeriod = !!startDate && !!endDate;
  // Both ends count: from 1 to 3 March the difference is 2, so the length is 3 and the offsets 0,
  // 1 and 2 give the three days. setPeriod keeps the end from preceding the start, so a complete
  // period has at least one day.
  const days = useMemo(
    () =>
      hasPeriod
        ? Array.from({ length: daysBetween(startDate, endDate) + 1 }, (_, day) => addDays(startDate, day))
        : [],
    [hasPeriod, startDate, endDate],
  );
  /** Moves the end when the start passes it, and drops the chosen days outside the period. */
  const setPeriod = (from: string, to: string) => {
    // An empty end also sorts before any start, so choosing only the start gives a stay of one
    // day. With a start of 10 May, an end of 8 May becomes 10 May, and so does an end that is
    // cleared.
    const end = from && to < from ? from : to;
    // Without a start no chosen day is kept, as there is no period it could belong to.
    const stays = (day: string) => !!from && day >= from && day <= end;
    setStay({ ...stay, startDate: from, endDate: end, replacementDates: replacementDates.filter(stays) });
  };
  // 366 days still pass, which is a whole leap year with both ends counted; 367 show the error and
  // block the submission.
  const isTooLong = days.length > LONGEST_STAY;
  // Chosen days need a code to replace the usual one, and spaces alone don't count as a code. A
  // code without chosen days is no obstacle.
  const isReady = hasPeriod && !isTooLong && (!replacementDates.length || !!stay.replacementCode.trim());
  const submit = () => {
    // The code is tidied only here, so the field doesn't change under the user's typing: " f11 "
    // leaves as "F11".
    onConfirm({ ...stay, replacementCode: stay.replacementCode.trim().toUpperCase() });
    onClose();
  };

  // The calendar is keyed by the start because it reads defaultDate only when it mounts; without
  // the key it would stay on the old month. Its clicks are ignored until there is a period. An
  // admission later than the first day is set back to that day: 12 May becomes 10 May when the
  // stay starts on the 10th.
  return (
    <Form
      submit={t('hospitalizationModal.add', 'Ajouter les jours')}
      onSubmit={submit}
      isComplete={isReady}
      onCancel={onClose}
    >
      <div className={classes.stay}>
        <Stack>
          <FormRow>
            <DateField
              label={t('hospitalizationModal.periodStart', 'Du')}
              means="last"
              value={startDate || null}
              onChange={(day) => setPeriod(day ?? '', endDate)}
              data-autofocus
            />
            <DateField
              label={t('hospitalizationModal.periodEnd', 'Au')}
              means="last"
              error={isTooLong && t('hospitalizationModal.tooLong', 'Un an au plus à la fois.')}
              value={endDate || null}
              onChange={(day) => setPeriod(startDate, day ?? '')}
            />
          </FormRow>
          <DateField
            label={t('hospitalizationModal.admissionDate', 'Admission')}
            description={t(
              'hospitalizationModal.admissionHint',
              'Quand le patient est entré avant le premier jour facturé',
            )}
            means="last"
            value={stay.admissionDate}
            onChange={(day) =>
              setStay({ ...stay, admissionDate: day && startDate && day > startDate ? startDate : day })
            }
          />
          <ChoiceField
            label={t('hospitalizationModal.forfaitType', 'Forfait')}
            data={kinds}
            value={stay.seriesValue}
            nothingFoundMessage={t('ui.noneFound', 'Aucun résultat')}
            onChoose={(seriesValue) => setStay({ ...stay, seriesValue })}
          />
        </Stack>
        <Stack gap="sm">
          <Text fw={500}>{t('hospitalizationModal.replacement', 'Autre code pour certains jours')}</Text>
          <div className={classes.boxed}>
            <CodeField
              aria-label={t('hospitalizationModal.replacementCode', 'Autre code')}
              placeholder={t('invoiceLines.code', 'Code')}
              value={stay.replacementCode}
              completionsOf={(typed) =>
                searchCodes(codes, typed).map(({ code, desc }) => ({ text: code, label: desc }))
              }
              onType={(replacementCode) => setStay({ ...stay, replacementCode })}
              onTake={(replacementCode) => setStay({ ...stay, replacementCode })}
            />
          </div>
          <DatePicker
            key={startDate}
            type="multiple"
            locale={i18n.language}
            defaultDate={startDate || undefined}
            minDate={startDate || undefined}
            maxDate={endDate || undefined}
            value={replacementDates}
            onChange={(dates) => hasPeriod && setStay({ ...stay, replacementDates: dates })}
            getDayProps={(day) =>
              isPublicHoliday(day)
                ? { title: t('hospitalizationModal.holidayTooltip', 'Jour férié'), 'data-holiday': true }
                : {}
            }
          />
          <Group justify="space-between" wrap="nowrap">
            <Text c="dimmed" size="sm">
              {hasPeriod
                ? t('hospitalizationModal.daysCounter', '{{selected}} sur {{total}} jours', {
                    selected: replacementDates.length,
                    total: days.length,
                  })
                : t('hospitalizationModal.periodRequiredHint', 'Indiquez d’abord la période.')}
            </Text>
            <Button
              variant="subtle"
              size="compact-sm"
              flex="none"
              disabled={!hasPeriod}
              onClick={() => setStay({ ...stay, replacementDates: replacementDates.length ? [] : [...days] })}
            >
              {replacementDates.length
                ? t('hospitalizationModal.uncheckAll', 'Aucun')
                : t('hospitalizationModal.checkAll', 'Tous les jours')}
            </Button>
          </Group>
        </Stack>
      </div>
    </Form>
  );
}

/*
 * Shows and edits the head of a prescription: its dates, accident, particulars and remarks. The
 * fields keep no copy of the head. A change goes out through `onChange` as a whole new head, and
 * the caller has to pass it back to be seen. Only the names of the dates that can't be read are
 * held here; they are reported through `onUnread`, so that the caller can block what must not go
 * on with a former date. One hook supplies the labels, both to the fields and to the descriptions
 * of values that two people changed.
 */
import { Checkbox, SimpleGrid, Textarea, TextInput } from '@mantine/core';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { localMoment } from '#shared/dates.ts';
import { endBeforeStart } from '#shared/documents/forms/fields.ts';
import { remarksFit } from '#shared/documents/pages/prescription-form.ts';
import { dateText, dayOf } from '#shared/documents/pages/values.ts';
import { type Particular, type PrescriptionHead, particulars } from '#shared/prescriptions/prescription.ts';
import type { DescribedField } from '../../ui/edit/use-record-edit.ts';
import { DateField } from '../../ui/forms/date-field.tsx';

interface Props {
  head: PrescriptionHead;
  onChange(head: PrescriptionHead): void;
  /** Only the form for medicines and texts has these boxes. */
  hasParticulars?: boolean;
  /** A letter has no expiry and no remarks. */
  isLetter?: boolean;
  /** Names the dates that can't be read as they are typed. `head` still has the former ones. */
  onUnread?(fields: readonly string[]): void;
}

/**
 * Compares days, not moments. An expiry is stored at 00:00:00, so a prescription issued on
 * 2024-03-05 at 14:30 that expires the same day would otherwise seem to expire before its issue.
 * If either date is missing, nothing is wrong.
 */
export const expiresBeforeIssue = ({ created_at, valid_until }: PrescriptionHead): boolean =>
  !!created_at && !!valid_until && dayOf(valid_until) < dayOf(created_at);

/** The dates, the accident and the remarks of a prescription. */
export function HeadFields({ head, onChange, hasParticulars, isLetter, onUnread }: Props) {
  const { t } = useTranslation();
  // Starts from the `head` of this render. Fields that change together must go into one call,
  // since a second call would start from the same head and undo the first.
  const set = (changes: Partial<PrescriptionHead>) => onChange({ ...head, ...changes });
  const labels = useHeadLabels();
  // A ref is enough, as nothing here is drawn from it. The set is changed in place, so callers get
  // a new array each time; a state setter would ignore the same object.
  const unread = useRef(new Set<string>());
  // What the three date fields have in common. `take` gets the day, or null for an emptied field,
  // and decides how it is written into the head.
  const date = (
    field: 'created_at' | 'valid_until' | 'incident_date',
    take: (day: string | null) => void,
  ) => ({
    label: labels[field],
    value: dayOf(head[field]) || null,
    // It may be corrected to what it was.
    tellsSameDay: true,
    onUnread() {
      unread.current.add(field);
      onUnread?.([...unread.current]);
    },
    onChange(day: string | null) {
      // `delete` is true only if the field was marked as unread, so the caller hears of it only
      // when the list gets shorter.
      if (unread.current.delete(field)) onUnread?.([...unread.current]);
      take(day);
    },
  });
  // Everything after the ten characters of the day, with the space: "2024-03-05 14:30:00" gives "
  // 14:30:00". Picking 2024-03-04 then makes "2024-03-04 14:30:00", so a corrected day keeps its
  // time. An emptied day of issue leaves the head as it was.
  const time = (head.created_at ?? localMoment()).slice(10);
  // Checked particulars are stored in the order of `particulars`, not of the clicks, so the same
  // choice gives the same list. An emptied accident number becomes null, while emptied remarks
  // stay an empty text.
  return (
    <>
      <SimpleGrid cols={2} spacing="sm" style={{ alignItems: 'end' }}>
        <DateField
          means="lastOrSoon"
          {...date('created_at', (day) => day && set({ created_at: day + time }))}
        />
        {isLetter ? (
          <div />
        ) : (
          <DateField
            means="next"
            after={dayOf(head.created_at) || undefined}
            error={expiresBeforeIssue(head) && t(endBeforeStart.key, endBeforeStart.french)}
            {...date('valid_until', (day) => set({ valid_until: day && `${day} 00:00:00` }))}
          />
        )}
        <TextInput
          label={labels.incident_number}
          maxLength={40}
          value={head.incident_number ?? ''}
          onChange={({ currentTarget }) => set({ incident_number: currentTarget.value || null })}
        />
        <DateField means="last" {...date('incident_date', (incident_date) => set({ incident_date }))} />
      </SimpleGrid>
      {hasParticulars && (
        <Checkbox.Group
          aria-label={labels.particularites}
          value={head.particularites}
          onChange={(keys) => set({ particularites: particulars.filter((key) => keys.includes(key)) })}
        >
          <SimpleGrid cols={2} spacing="xs">
            {particulars.map((key) => (
              <Checkbox key={key} value={key} label={labels[key]} />
            ))}
          </SimpleGrid>
        </Checkbox.Group>
      )}
      {!isLetter && (
        <Textarea
          autosize
          maxRows={4}
          label={labels.remarques}
          error={
            !remarksFit(head.remarques) &&
            t('prescriptions.remarksTooLong', 'Trop long pour la case du formulaire.')
          }
          value={head.remarques}
          onChange={({ currentTarget }) => set({ remarques: currentTarget.value })}
        />
      )}
    </>
  );
}

/**
 * The keys are the head's field names and the keys of `particulars`, so that a label can be looked
 * up with either.
 */
function useHeadLabels() {
  const { t } = useTranslation();
  return {
    created_at: t('editPrescription.establishmentDate', 'Date d’établissement'),
    valid_until: t('editPrescription.expirationDate', 'Date d’expiration'),
    incident_number: t('editPrescription.accidentNumber', 'Numéro d’accident'),
    incident_date: t('editPrescription.accidentDate', 'Date d’accident'),
    particularites: t('prescriptions.particulars', 'Particularités'),
    remarques: t('prescriptions.remarks', 'Remarques'),
    urgence: t('prescriptions.urgence', 'Urgence'),
    nuit: t('prescriptions.nuit', 'Nuit'),
    trousse: t('prescriptions.trousse', 'Pour la trousse'),
    preventif: t('prescriptions.preventif', 'Préventif'),
  };
}

/** The fields that only make sense from one person. */
export const headGroups = {
  validity: ['created_at', 'valid_until'],
  accident: ['incident_number', 'incident_date'],
} as const;

/** Names the fields that two people changed. */
export function useHeadDescriptions(): Record<string, DescribedField> {
  const labels = useHeadLabels();
  const { t } = useTranslation();
  const shown = (value: unknown) => {
    // The accident number is taken out because it is plain text; what remains is treated as dates.
    // This lets one function serve both groups.
    const { incident_number: number, ...days } = value as Partial<PrescriptionHead>;
    const facts = Object.entries(days).map(([field, day]) => [field, dateText(day as string | null)]);
    // Facts without a value give no line: with a null number and an accident on 2024-03-05, only
    // the date is shown. A value of the validity group has no number, so that line drops out too.
    return [['incident_number', number], ...facts]
      .flatMap(([field, fact]) => (fact ? `${labels[field as keyof PrescriptionHead]} : ${fact}` : []))
      .join('\n');
  };
  // `validity` and `accident` are the keys of `headGroups` and have to stay the same as there.
  return {
    validity: { name: t('historyColumn.date', 'Date'), show: shown },
    accident: { name: t('prescriptions.accident', 'Accident'), show: shown },
    particularites: {
      name: labels.particularites,
      show: (keys) => (keys as Particular[]).map((key) => labels[key]).join(', '),
    },
    remarques: { name: labels.remarques, hasLines: true },
  };
}

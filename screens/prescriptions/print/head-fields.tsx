import { Checkbox, SimpleGrid, Textarea, TextInput } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { localMoment } from '#shared/dates.ts';
import { remarksFit } from '#shared/documents/pages/prescription-form.ts';
import { dayOf } from '#shared/documents/pages/values.ts';
import { type PrescriptionHead, particulars } from '#shared/prescriptions/prescription.ts';
import { DateField } from '../../ui/date-field.tsx';

interface Props {
  head: PrescriptionHead;
  onChange(head: PrescriptionHead): void;
  /** Only the form for medicines and texts has these boxes. */
  hasParticulars?: boolean;
  /** A letter has no expiry and no remarks. */
  isLetter?: boolean;
}

/** The dates, the accident and the remarks of a prescription. */
export function HeadFields({ head, onChange, hasParticulars, isLetter }: Props) {
  const { t } = useTranslation();
  const set = (changes: Partial<PrescriptionHead>) => onChange({ ...head, ...changes });
  const labels = {
    urgence: t('prescriptions.urgence', 'Urgence'),
    nuit: t('prescriptions.nuit', 'Nuit'),
    trousse: t('prescriptions.trousse', 'Pour la trousse'),
    preventif: t('prescriptions.preventif', 'Préventif'),
  };
  const time = (head.created_at ?? localMoment()).slice(10);
  return (
    <>
      <SimpleGrid cols={2} spacing="sm" style={{ alignItems: 'end' }}>
        <DateField
          label={t('editPrescription.establishmentDate', 'Date d’établissement')}
          value={dayOf(head.created_at) || null}
          onChange={(day) => day && set({ created_at: day + time })}
        />
        {isLetter ? (
          <div />
        ) : (
          <DateField
            label={t('editPrescription.expirationDate', 'Date d’expiration')}
            after={dayOf(head.created_at) || undefined}
            value={dayOf(head.valid_until) || null}
            onChange={(day) => set({ valid_until: day && `${day} 00:00:00` })}
          />
        )}
        <TextInput
          label={t('editPrescription.accidentNumber', 'Numéro d’accident')}
          maxLength={40}
          value={head.incident_number ?? ''}
          onChange={({ currentTarget }) => set({ incident_number: currentTarget.value || null })}
        />
        <DateField
          past="lately"
          label={t('editPrescription.accidentDate', 'Date d’accident')}
          value={dayOf(head.incident_date) || null}
          onChange={(incident_date) => set({ incident_date })}
        />
      </SimpleGrid>
      {hasParticulars && (
        <Checkbox.Group
          aria-label={t('prescriptions.particulars', 'Particularités')}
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
          label={t('prescriptions.remarks', 'Remarques')}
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

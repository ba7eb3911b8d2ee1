/*
 * A form for the details of an existing title, with no state of its own. Values and errors come
 * from the parent, and each change goes back to it as a partial entry to be merged. Between the
 * two, the fields convert what their controls need: empty dates and numeric rates are not held in
 * the entry as the controls expect them.
 */
import { Input, Select, Stack, TextInput } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import type { OrdonnanceErrors, TitreEntry } from '#shared/healthnet/validation.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { problemText } from './prescription-texts.ts';

interface Props {
  entry: TitreEntry;
  /**
   * Receives just the field that changed, so the caller must merge it into the entry and not
   * replace the entry with it.
   */
  onChange(changes: Partial<TitreEntry>): void;
  /**
   * Only the number and the dates have a place for an error here; the one for the dates stands
   * under the end date.
   */
  errors: OrdonnanceErrors;
  config: HealthNetConfig;
}

/** The title that the patient already has from the CNS. */
export function TitleFields({ entry, onChange, errors, config }: Props) {
  const { t } = useTranslation();
  // An empty date is '' in the entry but null in the date field, and is converted both ways. The
  // rate is a number here and text in the list: 80 becomes '80' and is read back as 80. The two
  // configured rates pass through a Set, because a Mantine Select doesn't accept the same value
  // twice.
  const { titre, titreBy, validFrom, validTo, taux } = entry;
  return (
    <Stack gap="lg">
      <FormRow>
        <TextInput
          label={t('healthNet.titre.number', 'Numéro du titre')}
          value={titre}
          onChange={({ currentTarget }) => onChange({ titre: currentTarget.value.toUpperCase() })}
          error={problemText(errors.titre)}
        />
        <Select
          label={t('healthNet.titre.taux', 'Prise en charge')}
          allowDeselect={false}
          data={[...new Set([config.taux, config.tauxMinor])].map((rate) => ({
            value: String(rate),
            label: `${rate} %`,
          }))}
          value={String(taux)}
          onChange={(rate) => onChange({ taux: Number(rate) })}
        />
      </FormRow>
      <FormRow>
        <DateField
          means="nearest"
          label={t('healthNet.titre.validFrom', 'Valable du')}
          value={validFrom || null}
          onChange={(day) => onChange({ validFrom: day ?? '' })}
        />
        <DateField
          means="next"
          label={t('healthNet.titre.validTo', 'Valable jusqu’au')}
          after={validFrom || undefined}
          value={validTo || null}
          onChange={(day) => onChange({ validTo: day ?? '' })}
          error={problemText(errors.titreDates)}
        />
      </FormRow>
      <Input.Wrapper label={t('healthNet.titre.requestedBy', 'Demandé par')}>
        <SegmentedControl
          fullWidth
          aria-label={t('healthNet.titre.requestedBy', 'Demandé par')}
          data={[
            { value: 'patient', label: t('healthNet.titre.byPatient', 'Le patient') },
            { value: 'other', label: t('healthNet.titre.byOther', 'Un autre prestataire') },
          ]}
          value={titreBy}
          onChange={(by) => onChange({ titreBy: by as TitreEntry['titreBy'] })}
        />
      </Input.Wrapper>
    </Stack>
  );
}

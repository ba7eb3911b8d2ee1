/*
 * Draws the fields of a paper prescription from a draft that the parent owns. The values of the
 * draft aren't copied into state here: a control reports its change through onChange, and the new
 * value is shown when it comes back in the next draft. The prescriber, acts and accident parts
 * share that callback with the form. Some changes touch two fields at once, such as the treatment
 * with its acts, and these go out in one call so that the draft never holds half of them.
 */
import { ActionIcon, Autocomplete, Checkbox, Group, Input, Stack, Text, TextInput } from '@mantine/core';
import { IconMinus, IconPlus } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { type HealthNetConfig, maxCountOf } from '#shared/healthnet/config.ts';
import type { TitleWarning } from '#shared/healthnet/title-warnings.ts';
import type { OrdonnanceErrors } from '#shared/healthnet/validation.ts';
import { useAnswer } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { SeveralChoicesField } from '../../ui/forms/several-choices-field.tsx';
import { type Draft, prescriberText } from './draft.ts';
import { problemText, warningText } from './prescription-texts.ts';

interface Props {
  draft: Draft;
  /**
   * Gets just the fields that change. The acts and the accident are one field each, so a change
   * inside them passes the whole list or object.
   */
  onChange(changes: Partial<Draft>): void;
  errors: OrdonnanceErrors;
  /**
   * Shown in yellow under the pathologies, apart from the errors.
   */
  warnings: readonly TitleWarning[];
  config: HealthNetConfig;
  /** The patient has his title already, so the kind of treatment doesn't matter. */
  hasTitle: boolean;
  /** Tells whether a text stands in a field and nothing was chosen for it. */
  onOpen(isOpen: boolean): void;
}

/** What stands on the paper prescription. */
export function PrescriptionForm({ draft, onChange, errors, warnings, config, hasTitle, onOpen }: Props) {
  const { t } = useTranslation();
  const { labels, pathologies, maxPathologies } = config;
  // Choosing a treatment replaces the acts with a copy of its plan, so counts set by hand before
  // are lost. The pathologies are filtered from the configured list and thus keep its order: with
  // A, B and C configured, choosing C and then A gives A, C. A code that isn't configured is
  // dropped by the same step. Without warnings the joined text is empty and becomes undefined, so
  // no description is passed.
  return (
    <Stack gap="lg">
      <FormRow spans={[4, 8]}>
        <DateField
          label={t('healthNet.ordonnance.date', 'Date de l’ordonnance')}
          data-autofocus
          means="last"
          value={draft.date}
          onChange={(date) => onChange({ date })}
          error={problemText(errors.date)}
        />
        <PrescriberField draft={draft} onChange={onChange} error={problemText(errors.prescriber)} />
      </FormRow>
      {!hasTitle && (
        <Input.Wrapper label={t('healthNet.ordonnance.type', 'Traitement')} error={problemText(errors.type)}>
          <SegmentedControl
            fullWidth
            aria-label={t('healthNet.ordonnance.type', 'Traitement')}
            data={[
              { value: 'TI', label: t('healthNet.type.TI', 'Traitement initial') },
              { value: 'TP', label: t('healthNet.type.TP', 'Prolongement') },
            ]}
            value={draft.type}
            onChange={(type) =>
              onChange({
                type: type as Draft['type'],
                actes: [...(type === 'TI' ? config.initialPlan : config.extensionPlan)],
              })
            }
          />
        </Input.Wrapper>
      )}
      <SeveralChoicesField
        label={t('healthNet.ordonnance.pathologiesMax', 'Pathologies ({{max}} au plus)', {
          max: maxPathologies,
        })}
        maxValues={maxPathologies}
        data={pathologies.map((code) => ({
          value: code,
          label: `${code} ${labels.pathologies[code] ?? ''}`.trim(),
        }))}
        value={draft.pathologies}
        onChange={(chosen) => onChange({ pathologies: pathologies.filter((code) => chosen.includes(code)) })}
        onOpen={onOpen}
        error={problemText(errors.pathologies)}
        description={warnings.map(warningText).join(' · ') || undefined}
        descriptionProps={{ c: 'var(--mantine-color-yellow-light-color)' }}
        inputWrapperOrder={['label', 'input', 'description', 'error']}
      />
      <Input.Wrapper label={t('healthNet.ordonnance.actes', 'Actes')} error={problemText(errors.actes)}>
        <Acts draft={draft} onChange={onChange} config={config} least={hasTitle ? 0 : 1} />
      </Input.Wrapper>
      <AccidentFields draft={draft} onChange={onChange} error={problemText(errors.accident)} />
    </Stack>
  );
}

/**
 * The text is free, with known prescribers as suggestions. The address has no field here and is
 * kept in step with the text by take.
 */
function PrescriberField({ draft, onChange, error }: Pick<Props, 'draft' | 'onChange'> & { error?: string }) {
  const { t } = useTranslation();
  // Empty until the answer is there; the field can be typed in meanwhile.
  const prescribers = useAnswer('get-healthnet-prescribers', {}).data ?? [];
  // The keys are the very texts offered in the list, so a chosen text finds its address directly.
  // Of two prescribers with the same text, the later one's address counts.
  const known = new Map(prescribers.map(({ code, name, address }) => [prescriberText(code, name), address]));
  // Takes the digits at the start and drops spaces and dashes between them: '123456-78 Name' gives
  // '12345678'. The pattern also matches nothing at all, so exec can't return null, and a text
  // that begins with a letter gives ''.
  const codeOf = (text: string) => /^[\d\s-]*/.exec(text)![0].replace(/\D/g, '');
  const take = (prescriber: string) => {
    // Compares the codes and not the texts, so correcting the name alone keeps the address. Two
    // texts without a code also count as the same.
    const isSame = codeOf(prescriber) === codeOf(draft.prescriber);
    // A known text brings its own address. Otherwise the old one stays while the code is
    // unchanged, and is emptied as soon as a digit differs, or the address of one prescriber would
    // stay with another.
    onChange({
      prescriber,
      prescriberAddress: known.get(prescriber) ?? (isSame ? draft.prescriberAddress : ''),
    });
  };
  // Typing and choosing from the list both arrive in take. An empty text is left out of the
  // suggestions.
  return (
    <Autocomplete
      label={t('healthNet.ordonnance.prescriber', 'Prescripteur (code et nom)')}
      data={[...known.keys()].filter(Boolean)}
      limit={10}
      value={draft.prescriber}
      onChange={take}
      error={error}
    />
  );
}

/**
 * Changes the counts of the acts already in the draft; acts are neither added nor removed here,
 * and one lowered to 0 stays in the list.
 */
function Acts({
  draft,
  onChange,
  config,
  least,
}: Pick<Props, 'draft' | 'onChange' | 'config'> & { least: number }) {
  const { t } = useTranslation();
  // Builds a new list and leaves the draft untouched. It doesn't check any limit: that is up to
  // the disabled buttons below.
  const step = (code: string, by: number) =>
    onChange({
      actes: draft.actes.map((act) => (act.code === code ? { ...act, count: act.count + by } : act)),
    });
  // The lower limit is 1, or 0 when the patient has his title. The upper one is asked for each
  // code. A count already above its maximum can still be lowered, as just the plus button is
  // disabled then. The code is also the React key, so it has to be unique in the draft.
  return draft.actes.map(({ code, count }) => (
    <Group key={code} role="group" aria-label={code} gap="sm" wrap="nowrap">
      <Text fw={600}>{code}</Text>
      <Text flex={1} truncate>
        {config.labels.acts[code]}
      </Text>
      <ActionIcon
        aria-label={t('healthNet.ordonnance.fewer', 'Une séance de moins')}
        disabled={count <= least}
        onClick={() => step(code, -1)}
      >
        <IconMinus size={16} />
      </ActionIcon>
      <Text w="1.5rem" ta="center" role="status">
        {count}
      </Text>
      <ActionIcon
        aria-label={t('healthNet.ordonnance.more', 'Une séance de plus')}
        disabled={count >= maxCountOf(config, code)}
        onClick={() => step(code, 1)}
      >
        <IconPlus size={16} />
      </ActionIcon>
    </Group>
  ));
}

/**
 * A null accident means the box isn't ticked; an object with empty texts means ticked but not
 * filled in. Unticking discards the number and the date.
 */
function AccidentFields({ draft, onChange, error }: Pick<Props, 'draft' | 'onChange'> & { error?: string }) {
  const { t } = useTranslation();
  const { accident } = draft;
  // The number is put in capitals while it is typed, so a small 'u' becomes the 'U' that is asked
  // for, and 10 characters leave room for the letter and 9 digits. The draft keeps a missing date
  // as '', but the date field works with null, hence the change in both directions. The one error
  // for both fields stands under the number.
  return (
    <>
      <Checkbox
        label={t('healthNet.ordonnance.accident', 'Accident')}
        checked={!!accident}
        onChange={({ currentTarget }) =>
          onChange({ accident: currentTarget.checked ? { number: '', date: '' } : null })
        }
      />
      {accident && (
        <FormRow spans={[8, 4]}>
          <TextInput
            label={t('healthNet.ordonnance.accidentNumber', 'Numéro d’accident')}
            maxLength={10}
            value={accident.number}
            onChange={({ currentTarget }) =>
              onChange({ accident: { ...accident, number: currentTarget.value.toUpperCase() } })
            }
            error={error}
          />
          <DateField
            label={t('healthNet.ordonnance.accidentDate', 'Date de l’accident')}
            means="last"
            value={accident.date || null}
            onChange={(date) => onChange({ accident: { ...accident, date: date ?? '' } })}
          />
        </FormRow>
      )}
    </>
  );
}

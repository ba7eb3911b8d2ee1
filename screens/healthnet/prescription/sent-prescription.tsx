/*
 * Shows a prescription as labelled text and, when its accident still lacks a number, adds one
 * small field to supply it. The field checks the number locally, then sends it with the id of the
 * prescription. The rest is drawn straight from the record and the labels of the configuration,
 * without any state.
 */
import { Button, Group, Stack, Text, TextInput } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isAccidentNumber } from '#shared/billing/accident.ts';
import { printedDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { useAction } from '../../data/operations.ts';
import { prescriberText } from './draft.ts';
import { problemText } from './prescription-texts.ts';

/** A prescription that has left, and so can only be read; an accident's number may still be missing. */
export function SentPrescription({ course, config }: { course: OrdonnanceRecord; config: HealthNetConfig }) {
  const { t } = useTranslation();
  const { date, prescriberCode, prescriberName, type, pathologies, actes, accident, status } = course;
  // Needs an accident, no number yet and one of these four statuses. A prescription with status
  // 'ko' therefore shows the accident with a dash for its number, but no field to type it.
  const takesNumber = !!accident && !accident.number && ['sent', 'sus', 'ok', 'done'].includes(status);
  return (
    <Stack gap="md">
      <Group gap="xl" align="start">
        <Fact label={t('healthNet.ordonnance.date', 'Date de l’ordonnance')}>{printedDay(date)}</Fact>
        <Fact label={t('healthNet.ordonnance.prescriber', 'Prescripteur (code et nom)')}>
          {prescriberText(prescriberCode, prescriberName)}
        </Fact>
        {type && (
          <Fact label={t('healthNet.ordonnance.type', 'Traitement')}>
            {type === 'TI'
              ? t('healthNet.type.TI', 'Traitement initial')
              : t('healthNet.type.TP', 'Prolongement')}
          </Fact>
        )}
      </Group>
      <Fact label={t('healthNet.ordonnance.pathologies', 'Pathologies')}>
        {pathologies.map((code) => config.labels.pathologies[code] ?? code).join(', ')}
      </Fact>
      <Fact label={t('healthNet.ordonnance.actes', 'Actes')}>
        {actes.map(({ code, count }) => (
          <div key={code}>
            <strong>{code}</strong> {config.labels.acts[code]} × {count}
          </div>
        ))}
      </Fact>
      {accident && (
        <Fact label={t('healthNet.ordonnance.accident', 'Accident')}>
          {[accident.number || '—', printedDay(accident.date)].filter(Boolean).join(' · ')}
        </Fact>
      )}
      {takesNumber && <AccidentNumberField id={course.id} />}
    </Stack>
  );
}

/**
 * Empty text, null and 0 are replaced by a dash, so a caller can pass a joined list as it is:
 * without pathologies the join gives an empty string, and the dash appears.
 */
export const Fact = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <Text size="sm" c="dimmed">
      {label}
    </Text>
    <Text component="div">{children || '—'}</Text>
  </div>
);

function AccidentNumberField({ id }: { id: number }) {
  const { t } = useTranslation();
  // Emptied by the success of the action alone, so a number that the server refuses stays in the
  // field to be corrected.
  const [number, setNumber] = useState('');
  const [isWrong, setWrong] = useState(false);
  const add = useAction('add-healthnet-accident-number', { onSuccess: () => setNumber('') });
  const save = () => {
    // Spaces around the number are dropped before the check, and the trimmed text is also what is
    // sent. A number that fails the check never leaves the screen: it only turns on the error.
    const typed = number.trim();
    if (isAccidentNumber(typed)) add.mutate({ id, number: typed });
    else setWrong(true);
  };
  return (
    <Group align="end" gap="sm">
      <TextInput
        label={t('healthNet.ordonnance.accidentNumber', 'Numéro d’accident')}
        value={number}
        onChange={({ currentTarget }) => {
          // Capitals go into the state itself, not just into the display, so the check and the
          // request see what the user sees.
          setNumber(currentTarget.value.toUpperCase());
          // The error belongs to the last attempt to save. It goes at the next change and returns
          // only if saving fails the check again.
          setWrong(false);
        }}
        onKeyDown={({ key }) => key === 'Enter' && save()}
        error={isWrong && problemText('accidentNumber')}
      />
      <Button variant="default" loading={add.isPending} onClick={save}>
        {t('ui.save', 'Enregistrer')}
      </Button>
    </Group>
  );
}

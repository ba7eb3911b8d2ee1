/*
 * Lets the user write a document on screen and send it to a patient's shared record.
 * `ComposerDialog` holds all the state: the metadata, the level, one section of text and the coded
 * entries, which `EntryFields` edits through `onChange`. On submit, the entries are checked first,
 * then `send` builds the request from the current state, and only after a successful send do the
 * notice and `onSent` follow. The format is derived from the level at that moment, so the metadata
 * state never has to follow the level.
 */
import { ActionIcon, Button, Group, Select, Text, Textarea, TextInput } from '@mantine/core';
import { IconPlus, IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type CdaEntry, normalizeCdaEntries } from '#shared/esante/cda/write.ts';
import { dspFormatOptions } from '#shared/esante/codes.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { useFields } from '../../ui/forms/use-fields.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { useCardTask } from '../card/use-card.tsx';
import { initialMetadata, MetadataFields } from './metadata-fields.tsx';
import { type SendingProps, useSubject } from './sending.ts';

/** Each level has a format of its own. */
const formats = { 1: 'urn:esante:cda:cda1b:2013', 3: 'urn:ihe:pcc:xds-ms:2007' };
/**
 * A blank row, given a random id because its other fields may be equal to those of another row or
 * still empty. `EntryFields` finds the row by this id when it is changed or removed. The preset
 * code system is the identifier that documents-panel.tsx names LOINC.
 */
const newEntry = () => ({
  id: crypto.randomUUID() as string,
  code: '',
  codeSystem: '2.16.840.1.113883.6.1',
  displayName: '',
  value: '',
  unit: '',
  valueType: 'ST' as CdaEntry['valueType'],
});
/**
 * Derived from `newEntry`, so a field added there is part of the type at once. The cast on
 * `valueType` keeps it from being narrowed or widened to something other than what `CdaEntry`
 * allows.
 */
type Entry = ReturnType<typeof newEntry>;

/** Writes a document on screen: a text, and coded values if it has some. */
export function ComposerDialog({ patient: { match: _, ...patient }, onClose, onSent }: SendingProps) {
  // `match` is taken out of the patient in the parameters, so the `patient` sent below goes
  // without it.
  const { t } = useTranslation();
  const request = useRequest();
  const subject = useSubject();
  // The function form builds the starting metadata once, on the first render. With null there is
  // no replaced document to copy from, so the default codes apply.
  const [metadata, setMetadata] = useState(() => initialMetadata(null));
  // A string, because the values of a `Select` are strings. It still finds its format, since
  // object keys are strings too: `formats['3']` reads the entry written as 3.
  const [level, setLevel] = useState<'1' | '3'>('1');
  // These field names are spread straight into `cda` by `send`, so renaming one here also changes
  // what the request carries.
  const [section, field] = useFields({ sectionTitle: '', sectionText: '' });
  // Kept here and not in `EntryFields`, which is taken off the screen at level 1. Rows typed at
  // level 3 are therefore still there after a switch to text and back.
  const [entries, setEntries] = useState<Entry[]>([]);
  const send = useCardTask(async () => {
    // The `!` relies on both formats being in `dspFormatOptions`. If one were dropped from that
    // list, taking the fields out of `format` would throw and nothing would be sent.
    const format = dspFormatOptions.findOptionByCode(formats[level])!;
    const { code, scheme: codingScheme, baseLabel: displayName } = format;
    const cda = { level, ...section, entries: normalizeCdaEntries(entries) };
    const documentFormatCode = { code, codingScheme, displayName };
    await request('send-shared-cda', {
      patient,
      subject,
      metadata: { ...metadata, documentFormatCode },
      cda,
    });
    // The value `submit` tests: a run that reached this point gives true, and one that did not
    // gives nothing it would accept as success.
    return true;
  });
  const submit = async () => {
    // Counts the normalized entries and not the rows on screen, so the check judges the same list
    // that `send` passes on. At level 1 no entry is required.
    if (level === '3' && !normalizeCdaEntries(entries).length) {
      notifyError(new ExplainedError(t('dsp.missingEntries', 'Ajoutez au moins une valeur codée complète.')));
      return false;
    }
    // `send` must finish before the success notice and `onSent`. Returning false tells the form
    // that nothing went out, as in the check above.
    if (!(await send.run())) return false;
    notifySuccess(t('dsp.sent', 'Le document est dans le dossier partagé du patient.'));
    onSent();
  };
  // `hasFormat` is false for the metadata fields because `send` overwrites `documentFormatCode`
  // with the format of the level, and a choice made there would be lost.
  return (
    <Dialog
      size="wide"
      title={t('dsp.compose', 'Rédiger un document')}
      onClose={onClose}
      isBusy={send.isRunning}
    >
      <Form submit={t('dsp.uploadSubmit', 'Envoyer')} onSubmit={submit} onCancel={onClose}>
        <Text>
          {t('dsp.forPatient', 'Dossier partagé de {{name}}', {
            name: `${patient.firstname} ${patient.lastname}`,
          })}
        </Text>
        <MetadataFields metadata={metadata} onChange={setMetadata} hasFormat={false} />
        <FormRow spans={[8, 4]}>
          <TextInput
            required
            label={t('dsp.sectionTitle', 'Titre de la partie')}
            {...field('sectionTitle')}
          />
          <Select
            allowDeselect={false}
            label={t('dsp.cdaLevel', 'Contenu')}
            data={[
              { value: '1', label: t('dsp.levelText', 'Texte seul') },
              { value: '3', label: t('dsp.levelEntries', 'Texte et valeurs codées') },
            ]}
            value={level}
            onChange={(chosen) => chosen && setLevel(chosen as typeof level)}
          />
        </FormRow>
        <Textarea
          required
          autosize
          minRows={4}
          label={t('dsp.narrative', 'Texte')}
          {...field('sectionText')}
        />
        {level === '3' && <EntryFields entries={entries} onChange={setEntries} />}
      </Form>
    </Dialog>
  );
}

/**
 * Edits the list without keeping any state: each change hands a whole new array to `onChange`, and
 * the rows come back through `entries`.
 */
function EntryFields({ entries, onChange }: { entries: Entry[]; onChange(entries: Entry[]): void }) {
  const { t } = useTranslation();
  // Copies the one row that changes and leaves the others as the same objects. The old array is
  // not modified, which React needs to notice the change.
  const change = (id: string, changes: Partial<Entry>) =>
    onChange(entries.map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)));
  // A plain function returning JSX, not a component. A component defined inside the render would
  // be a new type each time, and the input would lose focus at every key.
  const input = (
    entry: Entry,
    name: 'code' | 'codeSystem' | 'displayName' | 'value' | 'unit',
    label: string,
  ) => (
    <TextInput
      label={label}
      value={entry[name]}
      onChange={(event) => change(entry.id, { [name]: event.currentTarget.value })}
    />
  );
  // Rows are keyed by id, so removing the middle one of three leaves the inputs of the others with
  // their own values. The unit shows only for a PQ row, but a switch to ST changes `valueType`
  // alone, so a unit typed before comes back with PQ.
  return (
    <>
      {entries.length === 0 && <Text c="dimmed">{t('dsp.noEntries', 'Aucune valeur codée.')}</Text>}
      {entries.map((entry) => (
        <Group key={entry.id} gap="xs" align="end" wrap="nowrap">
          {input(entry, 'displayName', t('dsp.entryName', 'Donnée'))}
          {input(entry, 'code', t('dsp.entryCode', 'Code'))}
          {input(entry, 'codeSystem', t('dsp.entrySystem', 'Système de codes'))}
          {input(entry, 'value', t('dsp.entryValue', 'Valeur'))}
          <Select
            allowDeselect={false}
            label={t('dsp.entryKind', 'Nature')}
            data={[
              { value: 'ST', label: t('dsp.entryText', 'Texte') },
              { value: 'PQ', label: t('dsp.entryQuantity', 'Mesure') },
            ]}
            value={entry.valueType}
            onChange={(valueType) => change(entry.id, { valueType: valueType === 'PQ' ? 'PQ' : 'ST' })}
          />
          {entry.valueType === 'PQ' && input(entry, 'unit', t('dsp.entryUnit', 'Unité'))}
          <ActionIcon
            size="input-sm"
            color="red"
            aria-label={t('dsp.removeEntry', 'Retirer cette valeur')}
            onClick={() => onChange(entries.filter(({ id }) => id !== entry.id))}
          >
            <IconTrash size={16} />
          </ActionIcon>
        </Group>
      ))}
      <div>
        <Button
          variant="default"
          leftSection={<IconPlus size={16} />}
          onClick={() => onChange([...entries, newEntry()])}
        >
          {t('dsp.addEntry', 'Ajouter une valeur')}
        </Button>
      </div>
    </>
  );
}

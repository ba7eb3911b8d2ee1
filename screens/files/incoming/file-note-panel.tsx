/*
 * Draws the form for a document's type, patient, title, note and read mark. The fields are
 * controlled by the note object that is passed in: a change goes to note.change, and nothing is
 * stored until a submit calls note.save. The submit comes from the button or from the keyboard
 * shortcut, and both take the same path. The only state kept here is whether the patient list is
 * open, so remounting the form loses no edits.
 */
import { Button, Checkbox, Group, Stack, Textarea, TextInput } from '@mantine/core';
import { type FormEvent, type KeyboardEvent, type SyntheticEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { Slots } from '../../shell/extensions.tsx';
import { NamedIcon } from '../../ui/forms/named-icon.tsx';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { incomingDocumentActions } from '../extension-points.ts';
import { useFileLabels } from '../labels.ts';
import { displayTitle } from '../stored/stored-document.ts';
import { documentOf, type Notice } from './notice.ts';
import type { FileNote } from './use-file-note.ts';

/** The foot of an incoming document's preview. The focus starts on what is left to do: its patient, or "read". */
export function FileNotePanel({ note, notice }: { note: FileNote; notice: Notice }) {
  const { t } = useTranslation();
  const { labels } = useFileLabels();
  // The values are the stored ones with the edits laid over them. Clearing the patient field falls
  // back to the stored patient, so this form can move a document to someone else but can't take it
  // away from its patient.
  const { values, change } = note;
  useUnsaved(note.isChanged, note.isSaving);
  // While the list is open, the added actions receive null instead of a patient, because the
  // choice isn't settled yet.
  const [isPatientOpen, setPatientOpen] = useState(false);
  // Reads the stored patient and not the chosen one, so the autofocus mark doesn't jump to the
  // checkbox as soon as a patient is picked.
  const isFiled = notice.patient_id !== null;
  // React events bubble from a dialog that a button here has opened.
  const isOwn = (event: SyntheticEvent) => event.currentTarget.contains(event.target as Node);
  // A submit from a form in such a dialog also arrives here. It is left alone, or it would save
  // this document as well.
  const submit = (event: FormEvent) => {
    if (!isOwn(event)) return;
    event.preventDefault();
    note.save();
  };
  // Ctrl+Enter, or Cmd+Enter on a Mac, also works in the note, where Enter alone starts a new
  // line. The disabled button doesn't stop this path; note.save itself does nothing when there is
  // no change or a save is running.
  const onKeyDown = (event: KeyboardEvent<HTMLFormElement>) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || !isOwn(event)) return;
    event.preventDefault();
    // Unlike submit(), requestSubmit() fires the submit event, so the handler above runs and the
    // browser doesn't leave the page.
    event.currentTarget.requestSubmit();
  };
  // For fields without a visible label: a placeholder disappears once something is typed, while
  // the aria-label keeps naming the field.
  const named = (name: string) => ({ 'aria-label': name, placeholder: name });
  return (
    <form onSubmit={submit} onKeyDown={onKeyDown}>
      <Stack gap="sm">
        <Group gap="xs" role="group" aria-label={t('notificationsPage.fileLabel', 'Type')}>
          {labels.map(({ id, name, icon, color }) => {
            // At most one type is chosen, and clicking it again takes it away. With 3 chosen, a
            // click on 5 gives 5, and a second click on 5 gives 0, no label.
            const isChosen = id === values.contentType;
            return (
              <Button
                key={id}
                size="xs"
                radius="xl"
                variant={isChosen ? 'filled' : 'default'}
                aria-pressed={isChosen}
                leftSection={<NamedIcon name={icon} color={isChosen ? undefined : color} />}
                onClick={() => change({ contentType: isChosen ? 0 : id })}
              >
                {name}
              </Button>
            );
          })}
        </Group>
        {/* The margin is for the line of an error. */}
        <Group gap="sm" wrap="nowrap" mb="sm">
          <PatientPicker
            flex={1}
            listWidth="22rem"
            data-autofocus={isFiled ? undefined : true}
            keepsText
            {...named(t('notificationsPage.searchPatient', 'Rechercher le patient'))}
            value={values.patientId}
            onChange={(patientId) => change({ patientId: patientId ?? notice.patient_id })}
            onOpen={setPatientOpen}
          />
          <TextInput
            flex={1}
            aria-label={t('notificationsPage.fileTitle', 'Titre')}
            placeholder={
              displayTitle({ ...documentOf(notice), title: null }) ||
              t('notificationsPage.fileTitle', 'Titre')
            }
            maxLength={1000}
            value={values.title}
            onChange={({ currentTarget }) => change({ title: currentTarget.value })}
          />
          <Slots
            point={incomingDocumentActions}
            props={{ patientId: isPatientOpen ? null : values.patientId }}
          />
        </Group>
        <Group gap="md" wrap="nowrap">
          <Textarea
            flex={1}
            autosize
            maxRows={8}
            {...named(t('notificationsPage.fileNote', 'Note'))}
            value={values.description}
            onChange={({ currentTarget }) => change({ description: currentTarget.value })}
          />
          <Checkbox
            data-autofocus={isFiled ? true : undefined}
            label={t('notificationsPage.read', 'Lu')}
            checked={values.isRead}
            onChange={({ currentTarget }) => change({ isRead: currentTarget.checked })}
          />
          <Button type="submit" disabled={!note.isChanged} loading={note.isSaving}>
            {t('historyColumn.save', 'Enregistrer')}
          </Button>
        </Group>
      </Stack>
    </form>
  );
}

/*
 * Edits the details of a stored file in a form. `valuesOf` turns the stored details into form
 * values, and `write` turns them back into the input of `update-file`, with the details from the
 * opening of the dialog as the starting point. Only the day of the date can be edited, so the time
 * has to be carried over on saving.
 */
import { Select, Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fileDetailsOf, type StoredFileDetails } from '#shared/files/file-details.ts';
import { sourceRules } from '#shared/files/sources.ts';
import type { PatientFile } from '#shared/records/aggregate.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { useDescribedFileField } from '../file-conflicts.ts';
import { useFileLabels } from '../labels.ts';
import { displayTitle } from '../stored/stored-document.ts';

/** Changes the date, label, title and note of a patient's file. */
export function FileDialog({ file, onClose }: { file: PatientFile; onClose(): void }) {
  const { t } = useTranslation();
  const { labels } = useFileLabels();
  // The initializer runs once, so the edit keeps its starting point even if `file` changes while
  // the dialog is open.
  const [begun] = useState(() => fileDetailsOf(file));
  const stored = valuesOf(begun);
  const [values, setValues] = useState(stored);
  const change = (changes: Partial<typeof stored>) => setValues({ ...values, ...changes });
  const save = useRecordEdit('update-file', {
    record: begun,
    read: valuesOf,
    // A new day keeps the stored time: a file from 14:20:05 that moves to another day is still at
    // 14:20:05, and one without a stored time gets midnight. An untouched or empty day is sent as
    // null.
    write({ day, ...details }, start) {
      const time = /\d\d:\d\d:\d\d/.exec(begun.created_at ?? '')?.[0] ?? '00:00:00';
      return { fileId: file.id, ...details, createdAt: day && day !== start?.day ? `${day} ${time}` : null };
    },
    describe: useDescribedFileField(),
  });
  // If the save throws, neither the message nor the closing happens, and the typed values stay in
  // the form.
  const submit = async () => {
    await save(values);
    notifySuccess(t('notificationsPage.noteSaved', 'Le document est enregistré.'));
    onClose();
  };
  // The file's source decides whether its date can be edited. Where it can, the date is required
  // only if the file already had one, so an undated file can be saved as it is.
  const hasFixedDate = sourceRules(file.source).hasFixedDate;
  return (
    <Dialog title={t('historyColumn.editFile', 'Modifier le document')} size="form" onClose={onClose}>
      <Form submit={t('historyColumn.save', 'Enregistrer')} onSubmit={submit} onCancel={onClose}>
        <TextInput
          data-autofocus
          label={t('notificationsPage.fileTitle', 'Titre')}
          placeholder={displayTitle({ ...file, title: null })}
          maxLength={1000}
          value={values.title}
          onChange={({ currentTarget }) => change({ title: currentTarget.value })}
        />
        <FormRow>
          <DateField
            means="lastOrSoon"
            required={!hasFixedDate && stored.day !== null}
            disabled={hasFixedDate}
            label={t('historyColumn.date', 'Date')}
            value={values.day}
            onChange={(day) => change({ day })}
            onUnread={() => change({ day: null })}
          />
          <Select
            clearable
            label={t('notificationsPage.fileLabel', 'Type')}
            data={labels.map(({ id, name }) => ({ value: String(id), label: name }))}
            value={values.contentType ? String(values.contentType) : null}
            onChange={(id) => change({ contentType: Number(id) })}
          />
        </FormRow>
        <Textarea
          autosize
          minRows={10}
          label={t('notificationsPage.fileNote', 'Note')}
          value={values.description}
          onChange={({ currentTarget }) => change({ description: currentTarget.value })}
        />
      </Form>
    </Dialog>
  );
}

/**
 * Serves both as the form's initial values and as the `read` of the record edit, so both sides
 * compare the same shape. Clearing the type in the form gives `Number(null)`, which is the same 0,
 * and the select shows 0 as empty.
 */
const valuesOf = ({ created_at, content_type, title, description }: StoredFileDetails) => ({
  day: created_at?.slice(0, 10) ?? null,
  // 0 is "no label": null would leave the stored one.
  contentType: content_type ?? 0,
  title: title ?? '',
  description: description ?? '',
});

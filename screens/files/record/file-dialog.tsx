import { Select, Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { sourceRules } from '#shared/files/sources.ts';
import type { PatientFile } from '#shared/records/aggregate.ts';
import { useAction } from '../../data/operations.ts';
import { DateField } from '../../ui/date-field.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import { FormRow } from '../../ui/form-row.tsx';
import { useFileLabels } from '../labels.ts';
import { displayTitle } from '../stored/stored-document.ts';

/** Changes the date, label, title and note of a patient's file. */
export function FileDialog({ file, onClose }: { file: PatientFile; onClose(): void }) {
  const { t } = useTranslation();
  const { labels } = useFileLabels();
  const stored = {
    day: file.created_at?.slice(0, 10) ?? null,
    // 0 is "no label": null would leave the stored one.
    contentType: file.content_type ?? 0,
    title: file.title ?? '',
    description: file.description ?? '',
  };
  const [values, setValues] = useState(stored);
  const change = (changes: Partial<typeof stored>) => setValues({ ...values, ...changes });
  const save = useAction('update-file', {
    done: t('notificationsPage.noteSaved', 'Le document est enregistré.'),
    onSuccess: onClose,
  });
  const submit = () => {
    const { day, ...details } = values;
    const time = /\d\d:\d\d:\d\d/.exec(file.created_at ?? '')?.[0] ?? '00:00:00';
    return save.mutateAsync({
      fileId: file.id,
      ...details,
      createdAt: day && day !== stored.day ? `${day} ${time}` : null,
    });
  };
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

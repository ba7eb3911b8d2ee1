/*
 * Shows a patient's notes behind a button with a count: the doctor's own, which can be added,
 * edited and deleted, and those of colleagues, which can only be read or deleted. `useMemos`
 * gathers both kinds from the history queries, for the button and for the dialog. The dialog keeps
 * unsaved typing in `edits`, by note id, and hands each `OwnMemo` its stored note together with
 * its edit. An edit ends when it is saved, when its note is deleted, or when the field is left
 * with its starting text.
 */
import {
  ActionIcon,
  Alert,
  Button,
  Divider,
  Group,
  Indicator,
  Paper,
  Stack,
  Text,
  Textarea,
  Tooltip,
} from '@mantine/core';
import { IconNote, IconTrash } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay, parseMoment, printedMoment } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import type { Origin, PatientMemo } from '#shared/records/aggregate.ts';
import { wasRefused } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';
import { useHeaderDisplay } from '../../patients/open/patient-facts.tsx';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { ReadFailure } from '../page/read-failure.tsx';
import { useColleaguesHistory, useOwnHistory } from '../store/history.ts';

/** Opens the patient's notes. Even when the button is switched off, it shows as long as there are notes. */
export function PatientNotesButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const { showNotes } = useHeaderDisplay();
  const memos = useMemos(patientId);
  const [isOpen, setOpen] = useState(false);
  const count = memos.own.length + memos.ofColleagues.length;
  // `isOpen` counts too: otherwise deleting the last note with the button switched off would
  // unmount the dialog, along with whatever is being typed in it.
  if (!showNotes && !count && !isOpen) return null;
  const label = t('notes.modalTitle', 'Notes');
  return (
    <>
      <Indicator label={count} disabled={!count} size={16} offset={4}>
        <Tooltip label={label}>
          <ActionIcon aria-label={label} onClick={() => setOpen(true)}>
            <IconNote size={18} />
          </ActionIcon>
        </Tooltip>
      </Indicator>
      {isOpen && <PatientNotesModal patientId={patientId} onClose={() => setOpen(false)} />}
    </>
  );
}

function useMemos(patientId: number) {
  const own = useOwnHistory(patientId);
  const others = useColleaguesHistory(patientId);
  const { colleagues = [], failed = [] } = others.data ?? {};
  // A history can arrive without its notes: it then names `memos` in its own `failed` list, while
  // the query itself reports no error.
  const hasFailed = [own.data, ...colleagues].some((history) => history?.failed.includes('memos'));
  // Colleagues' notes are merged across doctors, the latest change first. `flatMap` builds a new
  // array, so the in-place sort leaves the query's data untouched. `isIncomplete` is set by a
  // failed query, by an entry in `failed`, or by a history that lacks its notes; whatever could be
  // read is still listed.
  return {
    own: own.data?.memos ?? [],
    ofColleagues: colleagues
      .flatMap(({ memos, doctorCode, doctorName }) =>
        memos.map((memo) => ({ ...memo, doctorCode, doctorName })),
      )
      .sort((a, b) => b.updated_at.localeCompare(a.updated_at)),
    isIncomplete: Boolean(own.error || others.error || failed.length || hasFailed),
    retry: () => Promise.all([own.refetch(), others.refetch()]),
  };
}

function PatientNotesModal({ patientId, onClose }: { patientId: number; onClose(): void }) {
  const { t } = useTranslation();
  const { own, ofColleagues, isIncomplete, retry } = useMemos(patientId);
  const [typed, setTyped] = useState('');
  // Edits live apart from the stored notes, so that saving one note discards none of the others'.
  // Each holds the note as it stood when its typing began: until then, the field follows the stored one.
  const [edits, setEdits] = useState<Record<number, MemoEdit>>({});
  // What is typed in a note stays, though somebody has deleted it.
  const deleted = Object.values(edits).flatMap(({ begun }) =>
    own.some(({ id }) => id === begun.id) ? [] : begun,
  );
  // A deleted note is drawn from the copy in its edit, after the stored ones.
  const shown = [...own, ...deleted];
  // The field is emptied only if it still holds what was sent. If "Allergy" was sent and the field
  // now reads "Allergy to latex", the longer text stays.
  const add = useAction('add-memo', {
    onSuccess: (_, { text }) => setTyped((now) => (now.trim() === text ? '' : now)),
  });
  return (
    <Dialog
      title={t('notes.modalTitle', 'Notes')}
      size="form"
      isChanged={shown.some((memo) => isUnsaved(memo, edits[memo.id]))}
      onClose={onClose}
    >
      <Stack>
        <Form
          submit={t('notes.add', 'Ajouter la note')}
          isComplete={typed.trim() !== ''}
          onSubmit={() => add.mutateAsync({ patientId, text: typed.trim() })}
        >
          <Textarea
            data-autofocus
            autosize
            minRows={2}
            aria-label={t('notes.newNotePlaceholder', 'Nouvelle note')}
            placeholder={t('notes.newNotePlaceholder', 'Nouvelle note')}
            value={typed}
            onChange={({ currentTarget }) => setTyped(currentTarget.value)}
          />
        </Form>
        {isIncomplete && <ReadFailure part={t('notes.somePart', 'une partie des notes')} retry={retry} />}
        {shown.length > 0 && <Divider label={t('notes.myNotes', 'Mes notes')} labelPosition="left" />}
        {shown.map((memo) => (
          <OwnMemo
            key={memo.id}
            memo={memo}
            edit={edits[memo.id]}
            onChange={(edit) => setEdits((now) => ({ ...now, [memo.id]: edit }))}
            onDrop={() => setEdits((now) => without(memo.id, now))}
            onSaved={(text) => setEdits((now) => (now[memo.id]?.text === text ? without(memo.id, now) : now))}
          />
        ))}
        {ofColleagues.length > 0 && (
          <Divider label={t('notes.otherDoctorsNotes', 'Notes des confrères')} labelPosition="left" />
        )}
        {ofColleagues.map((memo) => (
          <ColleagueMemo key={`${memo.doctorCode} ${memo.id}`} memo={memo} />
        ))}
      </Stack>
    </Dialog>
  );
}

/**
 * Returns a copy without that id, as React state must not be changed in place. An id that isn't
 * there does no harm.
 */
const without = (id: number, { [id]: _, ...others }: Record<number, MemoEdit>) => others;

interface MemoEdit {
  /**
   * The note as it stood at the first keystroke. Saving compares against it, so it must not follow
   * later changes of the stored note.
   */
  begun: PatientMemo;
  text: string;
}

/**
 * An edit counts as unsaved when it differs both from its start and from the stored note. With a
 * start of "A" and "B" typed, it is unsaved; once the stored note reads "B" too, it no longer is,
 * even before the edit is dropped.
 */
const isUnsaved = (memo: PatientMemo, edit?: MemoEdit) =>
  !!edit && edit.text !== edit.begun.text && edit.text !== memo.text;

/**
 * Without an edit, the default takes the stored note as both start and text, so the field follows
 * changes made elsewhere. The first keystroke sends that start up with the new text, and later
 * keystrokes pass the same `begun` along.
 */
function OwnMemo({
  memo,
  edit = { begun: memo, text: memo.text },
  onChange,
  onDrop,
  onSaved,
}: {
  memo: PatientMemo;
  edit?: MemoEdit;
  onChange(edit: MemoEdit): void;
  onDrop(): void;
  /**
   * Gets the text that was sent, so that the parent keeps the edit if typing has gone on since.
   */
  onSaved(text: string): void;
}) {
  const { t } = useTranslation();
  const { begun, text } = edit;
  // Built on `begun` rather than on `memo`, which may have changed since the typing began.
  const send = useRecordEdit('update-memo', {
    record: begun,
    read: ({ text }: PatientMemo) => ({ text }),
    write: ({ text }) => ({ memoId: begun.id, text }),
    describe: () => ({ name: t('notes.text', 'Texte de la note'), hasLines: true }),
  });
  // Silent, because a failure here also rejects `save`, which reports it; otherwise the doctor
  // would be told twice.
  const addAgain = useAction('add-memo', { onError: () => {} });
  const save = useMutation<unknown, Error, { text: string }>({
    mutationFn: (typed) =>
      send(typed).catch((error) => {
        // A note that no longer exists is added again as a new one with the typed text, so the
        // typing isn't lost. Any other failure goes on to `onError`, and the edit stays.
        if (!wasRefused(error) || error.code !== 'not_found') throw error;
        return addAgain.mutateAsync({ patientId: begun.patient_id, ...typed });
      }),
    onError: notifyError,
    onSuccess: (_, sent) => onSaved(sent.text),
  });
  // Dropping the edit matters: a deleted note that still had one would go on being shown as a note
  // deleted by somebody else.
  const remove = useAction('delete-memo', { onSuccess: onDrop });
  return (
    <Stack gap="xs">
      <MemoHead
        memo={memo}
        isDeleting={remove.isPending}
        onDelete={() => remove.mutate({ memoId: memo.id })}
      />
      <Textarea
        autosize
        aria-label={t('notes.text', 'Texte de la note')}
        value={text}
        onChange={({ currentTarget }) => onChange({ begun, text: currentTarget.value })}
        // Not as soon as the text is the former one: a colleague's would replace it under the typing hands.
        onBlur={() => text === begun.text && onDrop()}
      />
      {isUnsaved(memo, edit) && (
        <Button variant="default" ml="auto" loading={save.isPending} onClick={() => save.mutate({ text })}>
          {t('notes.save', 'Enregistrer')}
        </Button>
      )}
    </Stack>
  );
}

function ColleagueMemo({ memo }: { memo: PatientMemo & Origin }) {
  const { t } = useTranslation();
  // The id goes together with the doctor's code, both in the request and in the list's key, as
  // notes of different doctors may share an id.
  const { id: memoId, doctorCode, doctorName } = memo;
  // Silent, because the failure appears under the note itself, through `remove.error`.
  const remove = useAction('delete-memo-for-doctor', { onError: () => {} });
  return (
    <Stack gap="xs">
      <MemoHead
        memo={memo}
        author={doctorName}
        isDeleting={remove.isPending}
        onDelete={() => remove.mutate({ memoId, doctorCode })}
      />
      <Paper p="sm" bg="var(--ground)" style={{ whiteSpace: 'pre-wrap' }}>
        {memo.text}
      </Paper>
      {remove.error && (
        <Alert color="red">
          {t(
            'notes.deleteOtherFailed',
            'La note de {{doctor}} n’a pas pu être supprimée. Vérifiez la connexion à son serveur et réessayez.',
            { doctor: doctorName },
          )}
        </Alert>
      )}
    </Stack>
  );
}

/**
 * The line above a note, for both kinds. `author` is passed just for colleagues' notes; deleting
 * is left to the caller's `onDelete`.
 */
function MemoHead(props: { memo: PatientMemo; author?: string; isDeleting: boolean; onDelete(): void }) {
  const { memo, author, isDeleting, onDelete } = props;
  const { t } = useTranslation();
  // May give nothing for a date that can't be parsed; the mark for today is then left out.
  const changed = parseMoment(memo.updated_at);
  const label = t('notes.delete', 'Supprimer la note');
  // The question quotes the note's text, so that the doctor sees which one goes. `onDelete` runs
  // only after a yes.
  const remove = async () =>
    (await confirm({
      title: t('notes.confirmDelete', 'Supprimer cette note ?'),
      message: memo.text,
      yes: label,
    })) && onDelete();
  return (
    <Group justify="space-between">
      <Text size="sm" c="dimmed">
        {joined(' - ', author, printedMoment(memo.updated_at))}{' '}
        {changed && localDay(changed) === localDay() && <b>{t('notes.today', 'Aujourd’hui')}</b>}
      </Text>
      <ActionIcon size="sm" aria-label={label} loading={isDeleting} onClick={remove}>
        <IconTrash size={16} />
      </ActionIcon>
    </Group>
  );
}

import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FormState } from '#shared/documents/forms/form-def.ts';
import { emptyState, type KindForm, readState, writeBody } from '#shared/documents/forms/form-state.ts';
import type { PageContext } from '#shared/documents/records/context.ts';
import { canUpdate, rowOf } from '#shared/documents/records/row-of.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import type { RecordFormProps } from '../../record/forms/record-form.ts';
import { operationNames } from '../operation-names.ts';

interface Draft {
  state: FormState;
  /** The row that this form has added. If the print then fails, the next attempt updates it. */
  addedId?: number;
}

/** The life of a record form: it loads what is edited or copied, keeps the typing as a draft, and stores it. */
export function useRecordForm(form: KindForm, context: PageContext, props: RecordFormProps) {
  const { patientId, id, isUpdate = false, initialData, setDraft } = props;
  const { t } = useTranslation();
  const request = useRequest();
  const names = operationNames(form.kind);
  const [now] = useState(() => new Date());
  const hasSource = id !== undefined && !initialData;
  const stored = useAnswer(names.get, { id: id ?? 0 }, { enabled: hasSource, gcTime: 0 });
  const source = (initialData ?? stored.data) as Record<string, unknown> | null | undefined;

  const opened = useMemo(() => {
    const empty = { state: emptyState(form.fields, { ...context, now }), isUnreadable: false };
    try {
      return source ? { ...empty, state: readState(form, source, { ...context, now }, !isUpdate) } : empty;
    } catch (error) {
      console.error('Error reading the document:', error);
      return { ...empty, isUnreadable: true };
    }
  }, [form, context, now, source, isUpdate]);

  const draft = (props.draft as Draft | undefined) ?? { state: opened.state };
  const { state } = draft;
  const moment = isUpdate ? stored.data?.created_at : undefined;
  const row = useMemo(
    () => rowOf(form.kind, writeBody(form, state, moment), context.patient),
    [form, state, moment, context],
  );

  function loadError(): string | undefined {
    if (stored.error && !source) return errorText(stored.error);
    if (source === null) return t('documentEdit.notFound', 'Ce document n’existe plus.');
    if (opened.isUnreadable) return t('documentEdit.unreadable', 'Le contenu de ce document est illisible.');
    if (isUpdate && stored.data && !canUpdate(stored.data))
      return t('documentEdit.sent', 'Ce certificat a été transmis à la CNS et ne peut plus être modifié.');
  }

  /** Adds the document, or updates the edited one. Rejects unless it is stored. */
  async function save(): Promise<void> {
    const body = writeBody(form, state, moment);
    const editedId = isUpdate ? id : draft.addedId;
    if (editedId === undefined) {
      const { lastInsertRowId } = await request(names.add, { ...body, patientId });
      return setDraft({ state, addedId: lastInsertRowId } satisfies Draft);
    }
    if ((await request(names.update, { ...body, id: editedId })).changes) return;
    throw new ExplainedError(
      (recordKinds[form.kind] as RecordKind).isSentToCns
        ? t(
            'documentEdit.notSavedCns',
            'La modification n’a pas été enregistrée : le certificat a été transmis à la CNS ou supprimé entre-temps.',
          )
        : t(
            'documentEdit.notSaved',
            'La modification n’a pas été enregistrée : le document a été supprimé entre-temps.',
          ),
    );
  }

  const error = loadError();
  return {
    state,
    /** The row as it will be stored. */
    row,
    isLoading: hasSource && source === undefined && !error && !props.draft,
    loadError: error,
    reload: stored.error ? stored.refetch : undefined,
    canSave: !isUpdate || (!!source && !error),
    change(changes: FormState) {
      const next = { ...state, ...changes };
      setDraft({ ...draft, state: { ...next, ...form.derive?.(next, state) } } satisfies Draft);
    },
    save,
  };
}

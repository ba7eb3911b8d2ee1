import { useCallbackRef } from '@mantine/hooks';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { emptyState } from '#shared/documents/forms/field-values.ts';
import type { FormContext, FormState } from '#shared/documents/forms/form-def.ts';
import { type KindForm, readState, writeBody } from '#shared/documents/forms/form-state.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { canUpdate, rowOf } from '#shared/documents/pages/row-of.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import { type AnswerOf, useAnswer, useRequest } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { storedAnswerOf } from '../../data/request-key.ts';
import type { RecordFormProps } from '../../record/forms/record-form.ts';
import { operationNames } from '../operation-names.ts';

interface Draft {
  state: FormState;
  /** What the last fill has put in. */
  filled?: FormState;
  /** In a form of acts: the codes that are ticked, while the user chooses among the acts. */
  ticked?: string[];
  /** What search fields hold without having found it. */
  unmatched?: Record<string, string>;
  /** The idempotency key of a new document. It stays after a failed print, so that the retry updates the stored row. */
  requestKey?: string;
}

/** The life of a record form: it loads what is edited or copied, keeps the typing as a draft, and stores it. */
export function useRecordForm(
  form: KindForm,
  context: PageContext & Pick<FormContext, 'expiry'>,
  props: RecordFormProps,
) {
  const { patientId, id, isUpdate = false, initialData, setDraft } = props;
  const { t } = useTranslation();
  const request = useRequest();
  const names = operationNames(form.kind);
  const [now] = useState(() => new Date());
  const hasSource = id !== undefined && !initialData;
  const stored = useAnswer(names.get, { id: id ?? 0 }, { enabled: hasSource, gcTime: 0 });
  // The form keeps its values when the source is deleted meanwhile.
  const [lastRead, setLastRead] = useState(stored.data);
  if (stored.data && stored.data !== lastRead) setLastRead(stored.data);
  const source = (initialData ?? lastRead ?? stored.data) as Record<string, unknown> | null | undefined;

  const opened = useMemo(() => {
    const empty = { state: emptyState(form.fields, { ...context, now }), isUnreadable: false };
    try {
      return source ? { ...empty, state: readState(form, source, { ...context, now }, !isUpdate) } : empty;
    } catch (error) {
      console.error('Error reading the document:', error);
      return { ...empty, isUnreadable: true };
    }
  }, [form, context, now, source, isUpdate]);

  const draftOf = (typed: unknown): Draft => (typed as Draft | undefined) ?? { state: opened.state };
  const draft = draftOf(props.draft);
  const { state } = draft;
  const moment = isUpdate ? lastRead?.created_at : undefined;
  const written = useMemo(
    () => ({ patientId, body: writeBody(form, state, moment) }),
    [patientId, form, state, moment],
  );
  const row = useMemo(() => rowOf(form.kind, written.body, context.patient), [form, written, context]);

  function loadError(): string | undefined {
    if (!form.fields.length) return t('recordForms.unknownType', 'Ce type de formulaire est inconnu.');
    if (stored.error && !source) return errorText(stored.error);
    if (stored.data === null && (isUpdate || (!source && !props.draft)))
      return t('documentEdit.notFound', 'Ce document n’existe plus.');
    if (opened.isUnreadable) return t('documentEdit.unreadable', 'Le contenu de ce document est illisible.');
    if (isUpdate && stored.data && !canUpdate(stored.data))
      return t('documentEdit.sent', 'Ce certificat a été transmis à la CNS et ne peut plus être modifié.');
  }

  /** Returns the id of the new document, or of the one that an earlier attempt stored with other values. */
  async function add(
    body: ReturnType<typeof writeBody>,
    requestKey: string = draft.requestKey ?? crypto.randomUUID(),
  ): Promise<{ id: number; isNew: boolean }> {
    setDraft({ ...draft, requestKey } satisfies Draft);
    try {
      const added = await request(names.add, { ...body, patientId }, requestKey);
      return { id: added.lastInsertRowId, isNew: true };
    } catch (error) {
      const stored = storedAnswerOf<AnswerOf<typeof names.add>>(error);
      if (!stored) throw error;
      const { lastInsertRowId: id } = stored;
      // Whoever deleted the document meanwhile didn't mean what is typed here.
      return (await request(names.get, { id })) ? { id, isNew: false } : add(body, crypto.randomUUID());
    }
  }

  /**
   * Adds the document, or updates the edited one or the one that the open print step has stored. Returns its id, and
   * rejects unless it is stored.
   */
  async function save(storedId: number | null): Promise<number> {
    const { body } = written;
    let editedId = isUpdate ? id! : storedId;
    if (editedId === null) {
      const added = await add(body);
      if (added.isNew) return added.id;
      editedId = added.id;
    }
    if ((await request(names.update, { ...body, id: editedId })).changes) return editedId;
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

  const change = (changes: FormState, { state, ...draft }: Draft) => {
    const next = { ...state, ...changes };
    setDraft({ ...draft, state: { ...next, ...form.derive?.(next, state) } } satisfies Draft);
  };

  const keepUnmatched = useCallbackRef((field: string, text: string | null) => {
    // A field calls it as soon as it is drawn, when `draft` may still lack what was chosen there.
    const latest = draftOf(props.entry()?.draft);
    const { [field]: _, ...others } = latest.unmatched ?? {};
    setDraft({ ...latest, unmatched: text ? { ...others, [field]: text } : others } satisfies Draft);
  });
  // A new object would redraw every search field with each key.
  const unmatched = useMemo(
    () => ({ texts: draft.unmatched ?? {}, keep: keepUnmatched }),
    [draft.unmatched, keepUnmatched],
  );

  const error = loadError();
  return {
    state,
    /** The row as it will be stored. */
    row,
    written,
    isLoading: hasSource && source === undefined && !error && !props.draft,
    loadError: error,
    reload: stored.error ? stored.refetch : undefined,
    canSave: form.fields.length > 0 && (!isUpdate || (!!source && !error)),
    change: (changes: FormState) => change(changes, draft),
    /** The fields that still hold what the last fill has put in. */
    filled: Object.keys(draft.filled ?? {}).filter((name) => draft.filled![name] === state[name]),
    /** For a fill, which may come while the form is off the screen. */
    live: {
      empty: opened.state,
      owner: () => props.entry()?.instance,
      read: () => draftOf(props.entry()?.draft).state,
      fill: (changes: FormState, filled: FormState = {}) =>
        change(changes, { ...draftOf(props.entry()?.draft), filled }),
    },
    unmatched,
    ticked: draft.ticked,
    /** Shows the list of acts with these ticked or, without a list, the form again. */
    setTicked: (ticked: string[] | undefined, changes: FormState = {}) =>
      setDraft({ ...draft, state: { ...state, ...changes }, ticked } satisfies Draft),
    save,
  };
}

import { useCallbackRef } from '@mantine/hooks';
import { use, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isSame } from '#shared/changes.ts';
import { localDay } from '#shared/dates.ts';
import { emptyState, takenOver, unansweredState } from '#shared/documents/forms/field-values.ts';
import type { FormContext, FormState } from '#shared/documents/forms/form-def.ts';
import { dateAnew, followStored, mergeStates, writeEdit } from '#shared/documents/forms/form-edit.ts';
import { type KindForm, readState, writeBody } from '#shared/documents/forms/form-state.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { type BodyOf, canUpdate, rowOf } from '#shared/documents/pages/row-of.ts';
import { dayOf } from '#shared/documents/pages/values.ts';
import { withChosen } from '#shared/merge-versions.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import { type AnswerOf, fetchAnswer, useAnswer, useRequest, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError, errorText, refusalText } from '../../data/refusals.ts';
import { storedAnswerOf } from '../../data/request-key.ts';
import type { RecordFormProps } from '../../record/forms/record-form.ts';
import { chooseVersions, mergedNotice, presentRecordOf } from '../../ui/edit/use-record-edit.ts';
import { operationNames } from '../operation-names.ts';
import type { StoredEdit, Written } from '../transmission-points.ts';
import { describeField } from './describe-field.ts';

interface Draft {
  state: FormState;
  /** The day to which the date of a new document belongs, as long as nobody chooses another one. */
  day?: string;
  /** In an edit: the stored values that it started from, or has taken over since. */
  start?: FormState;
  /** What this form has tried to store. Found in the record, it is no colleague's change. */
  attempts?: FormState[];
  /** What the last fill has put in. */
  filled?: FormState;
  /** The fields that were changed, if only to the value that they had. */
  changed?: string[];
  /** In a form of acts: the codes that are ticked, while the user chooses among the acts. */
  ticked?: string[];
  /** What search fields hold without having found it. */
  unmatched?: Record<string, string>;
  /** The idempotency key of a new document. */
  requestKey?: string;
  /** The row in which a print, a PDF or a send has stored a new document. The next one updates it. */
  storedId?: number;
  /** The CNS may have got the certificate, or is getting it, under this id. */
  sendId?: string;
}

/** After so many refusals in a row, somebody saves as often as we do. */
const MOST_TRIES = 3;

/**
 * The life of a record form: it loads what is edited or copied, keeps the typing as a draft, and stores it. What a
 * colleague changes in the stored document appears in the form.
 */
export function useRecordForm(
  form: KindForm,
  context: PageContext & Pick<FormContext, 'expiry' | 'measures'>,
  props: RecordFormProps,
) {
  const { patientId, id, isUpdate = false, initialData, setDraft } = props;
  const { t } = useTranslation();
  const request = useRequest();
  const doctor = use(WindowDoctor);
  const names = operationNames(form.kind);
  const today = localDay();
  const now = useMemo(() => new Date(), [today]);
  const full = useMemo(() => ({ ...context, now }), [context, now]);
  const typed = props.draft as Draft | undefined;
  const storedId = isUpdate ? id : typed?.storedId;
  const readId = storedId ?? (initialData ? undefined : id);
  const read = useAnswer(names.get, { id: readId ?? 0 }, { enabled: readId !== undefined, gcTime: 0 });
  // The form keeps its values when the source is deleted meanwhile.
  const [lastRead, setLastRead] = useState(read.data);
  if (read.data && read.data !== lastRead) setLastRead(read.data);
  const row = lastRead?.id === readId ? lastRead : read.data;
  // A new document whose row is gone, such as a certificate that the CNS has refused, is new again.
  const edited = (storedId !== undefined && (isUpdate || read.data) && row) || undefined;
  const source = edited ?? ((initialData ?? row) as typeof row);

  const opened = useMemo(() => {
    const empty = { state: emptyState(form.fields, full), isUnreadable: false };
    try {
      return source ? { ...empty, state: readState(form, source, full, !edited) } : empty;
    } catch (error) {
      console.error('Error reading the document:', error);
      return { ...empty, isUnreadable: true };
    }
  }, [form, full, source, edited]);
  const present = edited && !opened.isUnreadable ? opened.state : undefined;

  function draftOf(typed: unknown): Draft {
    const draft = typed as Draft | undefined;
    if (!draft) return { state: opened.state, start: present, day: today };
    if (!present) {
      const { state, day = today, storedId, sendId } = draft;
      const isNew = !isUpdate && !storedId && !sendId;
      return isNew ? { ...draft, state: dateAnew(form, state, day, today), day: today } : draft;
    }
    const versions = { start: startOf(draft, present), theirs: present, mine: draft.state };
    return { ...draft, ...followStored(form, versions) };
  }
  const draft = useMemo(() => draftOf(typed), [typed, opened, present, form, today]);
  const { state } = draft;
  const body = useMemo(
    () => (edited && present ? writeEdit(form, state, edited, present) : writeBody(form, state)),
    [form, state, edited, present],
  );
  const printed = useMemo(() => rowOf(form.kind, body, context.patient), [form, body, context]);

  function loadError(): string | undefined {
    if (!form.fields.length) return t('recordForms.unknownType', 'Ce type de formulaire est inconnu.');
    if (read.error && !source) return errorText(read.error);
    if (read.data === null && (isUpdate || (!source && !props.draft)))
      return t('documentEdit.notFound', 'Ce document n’existe plus.');
    if (opened.isUnreadable) return t('documentEdit.unreadable', 'Le contenu de ce document est illisible.');
    if (isUpdate && read.data && !canUpdate(read.data))
      return t('documentEdit.sent', 'Ce certificat a été transmis à la CNS et ne peut plus être modifié.');
  }

  /** Changes the draft as it is by now, also after a request. */
  const keep = (changes: Partial<Draft>) =>
    setDraft({ ...((props.entry()?.draft as Draft | undefined) ?? draft), ...changes } satisfies Draft);
  const attemptsWith = (body: BodyOf<DocumentKind>) => [
    ...(draft.attempts ?? []),
    readState(form, { ...rowOf(form.kind, body, context.patient) }, full),
  ];

  /**
   * Sends what is typed as an edit of a stored document. What somebody else has stored meanwhile is merged first: if that
   * changes the page, it is shown again, and the user sends once more. Resolves to null if the document is gone.
   */
  async function sendEdit<Answer>(
    id: number,
    send: (edit: StoredEdit) => Promise<Answer>,
  ): Promise<Answer | null> {
    const readAgain = () => fetchAnswer(names.get, { id }, doctor, { staleTime: 0, gcTime: 0 });
    let base = edited?.id === id ? edited : await readAgain();
    for (let tries = 1; base; tries++) {
      const theirs = readState(form, base, full);
      const versions = { start: startOf(draft, theirs), theirs, mine: draft.state };
      const { merged, conflicts, together } = mergeStates(form, versions, draft.attempts);
      const chosen = await chooseVersions(conflicts, (name) => describeField(form, name, together));
      if (!chosen) throw new ExplainedError(refusalText('changed_meanwhile'));
      const state = withChosen(merged, conflicts, chosen, together);
      const body = writeEdit(form, state, base, theirs);
      // Without a draft, the form shows what is stored.
      if (typed || conflicts.length)
        keep({ state, start: theirs, attempts: attemptsWith(body), ...(!isUpdate && { storedId: id }) });
      if (!isSame(state, draft.state)) throw new ExplainedError(mergedNotice());
      try {
        return await send({ id, body, base });
      } catch (error) {
        if (!presentRecordOf(error) || tries === MOST_TRIES) throw error;
        base = await readAgain();
      }
    }
    return null;
  }

  /** Adds the document, or updates the one that an earlier attempt stored with other values. */
  async function add(requestKey: string): Promise<number> {
    keep({ requestKey, storedId: undefined, attempts: attemptsWith(body) });
    try {
      const { lastInsertRowId: id } = await request(names.add, { ...body, patientId }, requestKey);
      // A repetition gets the first answer, also if the document was deleted since.
      if (requestKey === draft.requestKey && !(await request(names.get, { id })))
        return add(crypto.randomUUID());
      keep({ storedId: id });
      return id;
    } catch (error) {
      const stored = storedAnswerOf<AnswerOf<typeof names.add>>(error);
      if (!stored) throw error;
      return save(stored.lastInsertRowId);
    }
  }

  /**
   * Adds the document, or updates the edited one or the one that this form has stored before. Returns its id, and
   * rejects unless it is stored.
   */
  async function save(printedId: number | null): Promise<number> {
    const id = storedId ?? printedId;
    if (id === null) return add(draft.requestKey ?? crypto.randomUUID());
    const saved = await sendEdit(id, ({ body, ...edit }) => request(names.update, { ...body, ...edit }));
    if (saved?.changes) return id;
    // Whoever deleted the document meanwhile didn't mean what is typed here.
    if (!saved && !isUpdate) return add(crypto.randomUUID());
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
    const changed = [...new Set([...(draft.changed ?? []), ...Object.keys(changes)])];
    setDraft({ ...draft, changed, state: { ...next, ...form.derive?.(next, state) } } satisfies Draft);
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

  const empty = useMemo(
    () => (isUpdate ? unansweredState(form.fields) : emptyState(form.fields, full)),
    [form, full, isUpdate],
  );
  const copiedDay = edited ? '' : dayOf(source?.created_at);
  const error = loadError();
  const written: Written = { patientId, body, sendId: draft.sendId, keep, sendEdit };
  return {
    state,
    /** The values of the document that is edited. */
    stored: isUpdate ? present : undefined,
    /** The row as it will be stored. */
    row: printed,
    written,
    /** The document that is edited, or in which this form has stored a new one. */
    storedId: edited?.id,
    /** The CNS has the certificate, or may have it, so that it can only be printed. */
    isWithCns: !!draft.sendId || (!isUpdate && !!edited && !canUpdate(edited)),
    isLoading: readId !== undefined && source === undefined && !error && !props.draft,
    loadError: error,
    reload: read.error ? read.refetch : undefined,
    canSave: form.fields.length > 0 && (!isUpdate || (!!source && !error)),
    change: (changes: FormState) => change(changes, draft),
    /** In a copy: the fields that still tell something of the day of its original, if that was before today. */
    takenOver: copiedDay &&
      copiedDay < today && {
        day: copiedDay,
        names: takenOver(form.fields, { state, copied: opened.state, empty }).filter(
          (name) => !draft.changed?.includes(name),
        ),
      },
    /** The fields that still hold what the last fill has put in. */
    filled: Object.keys(draft.filled ?? {}).filter((name) => draft.filled![name] === state[name]),
    /** For a fill, which may come while the form is off the screen. */
    live: {
      /** What a fill may replace: in an edit nothing that is stored, else what the new form proposes. */
      empty,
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

/** The stored values that the typing started from. They may be what this form itself has stored. */
const startOf = ({ start, attempts = [] }: Draft, stored: FormState): FormState =>
  attempts.find((sent) => isSame(sent, stored)) ?? start ?? attempts.at(-1) ?? stored;

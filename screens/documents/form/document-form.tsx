/*
 * Builds the screen on which a document is written: the fields, a live page beside them when there
 * is room, and the print dialog. loadDocumentForm loads the form and the page layout once, then
 * returns a component that gathers the patient's context before it mounts DocumentForm. There
 * useRecordForm holds the state and derives from it the row that the page is drawn from. Each key
 * changes the state, problems are computed anew at once, and the preview follows the row once it
 * has settled. Submitting opens the dialog only if nothing has to be corrected first, and the
 * dialog gets the save function.
 */
import { Alert, Badge, Button, Group, Text } from '@mantine/core';
import { useDebouncedValue, useElementSize } from '@mantine/hooks';
import { type ComponentType, memo, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import { formFieldSchema } from '#shared/documents/forms/field-schema.ts';
import { problemsOf } from '#shared/documents/forms/field-values.ts';
import type { FormContext, FormState, Message, Problem } from '#shared/documents/forms/form-def.ts';
import type { KindForm } from '#shared/documents/forms/form-state.ts';
import { formOfType, loadForm } from '#shared/documents/forms/load-form.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { Page, PageContext } from '#shared/documents/pages/context.ts';
import { loadPage } from '#shared/documents/pages/render.ts';
import type { RowOf } from '#shared/documents/pages/row-of.ts';
import { defaultExpiry } from '#shared/prescriptions/settings.ts';
import { useAnswer } from '../../data/operations.ts';
import { fillControls } from '../../record/extension-points.ts';
import type { RecordFormProps } from '../../record/forms/record-form.ts';
import { useLatestMeasures } from '../../record/store/latest-measures.ts';
import { Slots } from '../../shell/extensions.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Answered, Failed, Loading } from '../../ui/pages/states.tsx';
import { SheetPreview } from '../../ui/print/sheet-preview.tsx';
import { UnmatchedTexts } from '../../ui/unmatched-texts.ts';
import { screenOf } from '../kinds.ts';
import { RecordPrintModal } from '../print/record-print-modal.tsx';
import { useRendered } from '../print/use-rendered.ts';
import { ActChoice } from './act-choice.tsx';
import { useActs } from './acts.ts';
import { FieldList } from './field-list.tsx';
import { formTarget } from './fill.ts';
import classes from './form.module.css';
import { SectionMenu } from './section-menu.tsx';
import { useRecordForm } from './use-record-form.ts';

/** Returns the screen of a kind's form, drawn from its field list. */
export async function loadDocumentForm(kind: DocumentKind): Promise<ComponentType<RecordFormProps>> {
  // Both are awaited before the component exists, so the component can use them without a loading
  // state of its own.
  const [loaded, page] = await Promise.all([loadForm(kind), loadPage(kind)]);
  return function KindFormScreen(props) {
    // An empty form type counts as none, so formOfType gets undefined for it.
    const form = useMemo(() => formOfType(loaded, props.formType || undefined), [props.formType]);
    const { patientId, id, isUpdate } = props;
    // Only an edit names its document. A copy or a new document asks for the patient's context
    // alone.
    const document = isUpdate && id ? { kind, id } : undefined;
    const context = useAnswer('get-document-context', { patientId, document });
    const { expires = false, displayKey } = screenOf[kind];
    // The defaults are asked for only by kinds that expire. For the others the query stays off, so
    // the screen below must not wait for its answer.
    const defaults = useAnswer('get-document-expiration-defaults', {}, { enabled: expires });
    const expiry = defaultExpiry(defaults.data, displayKey, localDay());
    const measures = useLatestMeasures(patientId);
    // Keeps one object for as long as its parts stay the same. The memoised preview and the name
    // check in DocumentForm compare the context by identity and would run again at each render
    // otherwise.
    const full = useMemo(
      () => context.data && { ...context.data, expiry, measures },
      [context.data, expiry, measures],
    );
    // The key mounts a fresh DocumentForm when the form type changes, so no state of the former
    // type is carried over. It is a function so that the context is read only when Answered calls
    // it.
    const screen = () => <DocumentForm key={form.type} {...{ form, page, props }} context={full!} />;
    return (
      <Answered by={context}>{expires ? () => <Answered by={defaults}>{screen}</Answered> : screen}</Answered>
    );
  };
}

/** From this width on, in pixels, the page is shown beside the fields while they are typed. */
const LIVE_PREVIEW_WIDTH = 760;
/** In milliseconds. It is longer than the pause between two keys. */
const PREVIEW_DELAY = 400;
/** In fields. */
const LONG_FORM = 40;

/**
 * The form and the page must belong to the same kind, since the row built from the form is what
 * the page measures and draws.
 */
interface Props {
  form: KindForm;
  page: Page<RowOf<DocumentKind>>;
  context: PageContext & Pick<FormContext, 'expiry' | 'measures'>;
  props: RecordFormProps;
}

function DocumentForm({ form, page, context, props }: Props) {
  const { t } = useTranslation();
  const { state, row, change, save, written, canSave, isLoading, loadError, reload, setTicked, ...draft } =
    useRecordForm(form, context, props);
  // The list whose items are acts, if the form has one. Such a form has two steps, the choice of
  // acts and then the fields, and shows one of them at a time.
  const acts = form.fields.find(({ item }) => item?.acts);
  // The items of that list as they stand in the state. Their number decides below whether the
  // choice is shown when the user has ticked nothing yet.
  const cards = acts ? (state[acts.name] as FormState[]) : [];
  /** The acts are chosen first, and again once the last one is removed. */
  const ticked = acts && (draft.ticked ?? (cards.length ? undefined : []));
  // Called for forms without acts too, because a hook has to run at every render.
  const { acts: listed } = useActs(acts?.item?.acts);
  // Without the list, a card would get no label.
  const isReading = isLoading || (!!ticked && !listed);
  const { ref: frame, width } = useElementSize();
  const fields = useRef<HTMLDivElement>(null);
  const [isPreviewing, setPreviewing] = useState(draft.isWithCns);
  // The initial state reads the flag only at mount. This opens the dialog if the flag turns true
  // later, and it never closes it.
  useEffect(() => {
    if (draft.isWithCns) setPreviewing(true);
  }, [draft.isWithCns]);
  // A count and not a flag, so that submitting twice with the same mistake moves the focus to it
  // both times.
  const [attempts, setAttempts] = useState(0);
  // Computed from the current state and not from the settled row, so a message never lags behind
  // what was typed.
  const problems = problemsOf(form, state, draft.stored);
  // Measuring and drawing the page follows the key, in a long form after a pause, so that the key paints at once.
  const [settled] = useDebouncedValue(row, form.fields.length > LONG_FORM ? PREVIEW_DELAY : 0);
  // A form without fields, or a page that can't measure, yields an empty list. The settled row
  // decides when to measure: with 41 fields that is 400 ms after the last change, with 40 there is
  // no pause.
  const tooLong = useMemo(() => (form.fields.length && page.tooLong?.(settled)) || [], [form, page, settled]);
  const id = draft.storedId;
  // The id is added after the pause, so a newly stored document shows it without waiting. The memo
  // keeps the object the same between keys, which spares the preview a redraw.
  const shown = useMemo(() => ({ ...settled, id }), [settled, id]);
  // An edit that can't be loaded shows no empty form, which could be taken for the document.
  const hasFields = !isReading && (canSave || props.draft !== undefined);

  // Whether the fields were on screen when the effect below last ran. It is a ref because a change
  // to it must not cause a render.
  const hadFields = useRef(false);
  useEffect(() => {
    // With its fields on screen, only the user goes from the acts to the form and back.
    const isOnwards = hadFields.current;
    // Stored before the early return, so that the next run knows of these fields even if this one
    // leaves the focus alone.
    hadFields.current = hasFields;
    // A form that shouldn't take the focus leaves it where it is when the fields first appear.
    // Going between the acts and the fields later does move it.
    if (!props.takesFocus && !isOnwards) return;
    const find = (selector: string) => fields.current?.querySelector<HTMLInputElement>(selector);
    // Prefers an enabled control that is neither marked as issued nor an unticked radio button. If
    // there is none, the first control is taken whatever its state.
    const first =
      find('[data-field]:enabled:not([data-issued], [type=radio]:not(:checked))') ?? find('[data-field]');
    // Without this mark, a dialog that is opening would move the focus to its close button.
    first?.setAttribute('data-autofocus', '');
    first?.focus();
    // Typing replaces a proposed value, but never what the user wrote.
    if (!props.draft && !props.isUpdate) first?.select();
  }, [hasFields, !ticked]);

  // In an effect, because the Enter that submits may also have committed a date.
  useEffect(() => {
    // Zero means that nothing was submitted yet, so mounting moves no focus and opens no preview.
    if (!attempts) return;
    // A problem that may stay doesn't hold up the preview. Without a blocking one in the state, a
    // control that marks itself invalid still blocks, unless it is marked as one that may stay.
    const first = problems.find(({ mayStay }) => !mayStay);
    const wrong = first
      ? `[data-field="${first.field}"]`
      : '[data-field][aria-invalid=true]:not([data-may-stay])';
    const input = fields.current?.querySelector<HTMLElement>(wrong);
    // A blocking problem keeps the preview shut even if its field has no control on screen to take
    // the focus.
    if (first || input) input?.focus();
    else setPreviewing(true);
  }, [attempts]);

  const say = ({ text, values = {} }: Message) => t(text.key, text.french, values);
  const { label } = screenOf[form.kind];
  const title = form.title ?? t(label.key, label.french);
  const schema = useMemo(() => formFieldSchema(form), [form]);
  // Undefined if the schema has no fields to fill, and then the dictation control isn't drawn.
  const target = formTarget(schema, draft.live, { patientId: props.patientId, title });
  const notice = form.notice?.(context.patient);
  const cutNames = useMemo(() => page.identityTooLong?.(context) ?? [], [page, context]);
  const warning = form.warning?.(state, context);
  // Several problems can share one summary. The set names it once, and problems without a summary
  // are left out.
  const missing = [...new Set(problems.flatMap(({ summary }: Problem) => (summary ? say(summary) : [])))];
  return (
    <div ref={frame} className={classes.frame} data-demo={form.kind}>
      <div ref={fields} className={classes.fields}>
        {props.isUpdate && (
          <Badge color="yellow" mb="md">
            {t('documentEdit.editing', 'Modification')}
          </Badge>
        )}
        {form.title && (
          <Text fw={600} mb="md">
            {form.title}
          </Text>
        )}
        {loadError && (
          <Alert
            color="red"
            role="alert"
            mb="md"
            data-testid={props.isUpdate ? 'document-edit-load-error' : 'document-copy-load-error'}
          >
            <Text>{loadError}</Text>
            {reload && (
              <Button variant="default" mt="sm" onClick={() => reload()}>
                {t('ui.retry', 'Réessayer')}
              </Button>
            )}
          </Alert>
        )}
        {cutNames.length > 0 && (
          <Alert color="orange" mb="md">
            {t(
              'demandeRepriseProgressiveModal.dossierTooLong',
              'Trop long pour la page : {{fields}}. Vérifiez l’aperçu.',
              {
                fields: cutNames.map((text) => say({ text })).join(', '),
              },
            )}
          </Alert>
        )}
        {notice && (
          <Alert color="orange" mb="md">
            {say({ text: notice })}
          </Alert>
        )}
        {warning && (
          <div className={classes.warning}>
            <Alert color="orange">{say({ text: warning })}</Alert>
          </div>
        )}
        {hasFields && !ticked && target && (
          <Group justify="end" mb="md">
            <Slots
              point={fillControls}
              props={{
                target,
                title: t('aiDictation.fill.title', 'Remplir d’après la dictée'),
                isLabelled: true,
              }}
            />
          </Group>
        )}
        {isReading && <Loading />}
        {hasFields && acts && listed && ticked && (
          <ActChoice list={acts} {...{ listed, cards, ticked, setTicked }} onCancel={props.cancel} />
        )}
        {hasFields && !ticked && (
          <Form
            guard={false}
            submit={t('certificateScolareModal.preview', 'Aperçu')}
            isComplete={canSave}
            onSubmit={() => setAttempts(attempts + 1)}
            onCancel={props.cancel}
            beside={
              acts ? (
                <Button variant="default" onClick={() => setTicked(cards.map(({ code }) => String(code)))}>
                  {t('isClientPage.back', 'Retour')}
                </Button>
              ) : (
                <SectionMenu fields={form.fields} state={state} within={fields} />
              )
            }
          >
            <UnmatchedTexts value={draft.unmatched}>
              <FieldList
                fields={form.fields}
                {...{ state, change, problems, tooLong }}
                measures={context.measures}
                filled={draft.filled}
                takenOver={draft.takenOver || undefined}
              />
            </UnmatchedTexts>
            {missing.length > 0 && (
              <Text size="xs" c={attempts ? 'var(--mantine-color-error)' : 'dimmed'} role="status">
                {t('recordForms.missing', 'À compléter : {{fields}}', { fields: missing.join(', ') })}
              </Text>
            )}
          </Form>
        )}
      </div>
      {hasFields && width >= LIVE_PREVIEW_WIDTH && (
        <LivePreview kind={form.kind} row={shown} context={context} />
      )}
      {isPreviewing && (
        <RecordPrintModal
          kind={form.kind}
          {...{ row, context, save, written, id }}
          onDone={props.close}
          onClose={() => setPreviewing(false)}
        />
      )}
    </div>
  );
}

/**
 * One object for all renders, so that useRendered gets the same options each time.
 */
const firstCopy = { copies: [1], isPreview: true } as const;

/**
 * Redrawn only when the kind, the settled row or the context is another object. Most keys in a
 * long form therefore pass it by, although they redraw DocumentForm around it.
 */
const LivePreview = memo(function LivePreview({
  kind,
  row,
  context,
}: {
  kind: DocumentKind;
  row: RowOf<DocumentKind>;
  context: PageContext;
}) {
  // After a failure the error takes the place of the page, so an outdated sheet is never shown as
  // the current one.
  const { html, error } = useRendered(kind, row, context, firstCopy);
  return (
    <div className={classes.preview}>{error ? <Failed error={error} /> : <SheetPreview html={html} />}</div>
  );
});

/*
 * Opens a periodontal exam for typing, comparing, saving and printing. PerioChartForm chooses the
 * exams, the patient's own or those handed over by a colleague, and finds the stored one. Editor
 * then keeps the edited copy and mirrors each change to the window's draft. The grid and the BPE
 * panel change that copy through a single onChange, whose absence makes both read-only. Saving
 * merges into the stored exam, or adds a new one if there is none or the update changes nothing.
 */
import { Button, Group, Select, Stack, Text } from '@mantine/core';
import { getHotkeyHandler } from '@mantine/hooks';
import { useMutation } from '@tanstack/react-query';
import { use, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay, printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { newChart, type PerioChartData, type PerioExam } from '#shared/perio/chart.ts';
import { comparePerioExams, examTypeOf } from '#shared/perio/indices.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAnswer, useCreate, useRequest, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import type { RecordFormProps } from '../../record/forms/record-form.ts';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { printDocument } from '../../ui/print/fast-print.ts';
import { PerioChartGrid } from './grid.tsx';
import { describePerioField, examOfValues, valuesOfExam } from './merge.ts';
import { PerioBpePanel, PerioIndicesPanel, PerioTrendsPanel } from './panels.tsx';
import { buildPerioChartHtml } from './print.ts';
import { dentitionBefore, fullExamBefore } from './summary.ts';

export interface PerioOpening {
  /**
   * Preselects the exam to compare with, as the history's compare link does.
   */
  compareWithId?: number;
  /** A colleague's exam and the one before it. They are only shown. */
  colleague?: { name: string; exams: PerioExam[] };
}

/**
 * This is what setDraft stores and what the form starts from when it gets a draft back. It holds
 * the whole edit, with the version it is based on, and not just the changed fields.
 */
interface Draft {
  data: PerioChartData;
  examDate: string;
  /** The stored exam as it was when the typing began. */
  begun?: PerioExam;
}

export function PerioChartForm(props: RecordFormProps) {
  const { t } = useTranslation();
  const { colleague } = (props.initialData ?? {}) as PerioOpening;
  const own = useAnswer('get-perio-exams', { patientId: props.patientId });
  return (
    <Answered by={own}>
      {(ownExams) => {
        // A colleague's exams replace the patient's own completely, so the search by id, the
        // trends and the comparison all stay within one list.
        const exams = colleague?.exams ?? ownExams;
        // Undefined for a new exam, and also for an id that is no longer in the list.
        const stored = exams.find(({ id }) => id === props.id);
        // An exam that was deleted elsewhere can still be saved as a new one, if something was typed.
        if (props.id && !stored && !props.draft)
          return <Empty>{t('refusals.notFound', 'Cet élément est introuvable.')}</Empty>;
        return <Editor {...props} exams={exams} stored={stored} />;
      }}
    </Answered>
  );
}

function Editor({
  patientId,
  exams,
  stored,
  initialData,
  draft,
  setDraft,
  close,
  cancel,
}: RecordFormProps & { exams: PerioExam[]; stored?: PerioExam }) {
  const { t } = useTranslation();
  const request = useRequest();
  const create = useCreate();
  const doctor = use(WindowDoctor);
  const opening = (initialData ?? {}) as PerioOpening;
  // Without a stored exam the id is undefined, and the search covers the list for an exam still to
  // be made.
  const previous = fullExamBefore(exams, stored?.id);
  // The teeth known from before. They prefill a new chart, and examTypeOf receives them so that it
  // can tell the carried-over teeth from what was recorded now.
  const dentition = dentitionBefore(exams, stored?.id)?.data;
  // A draft wins over the stored exam, and the stored exam over a new chart. The initialiser runs
  // once, so a later refetch of the exams doesn't overwrite what is being typed. begun keeps the
  // version from that moment as the base of the merge.
  const [exam, setExam] = useState<Draft>(
    () =>
      (draft as Draft | undefined) ?? {
        data: stored?.data ?? newChart(dentition),
        examDate: stored?.examDate ?? localDay(),
        begun: stored,
      },
  );
  // A stored exam opens on the view of its own type, a new one on the full chart.
  const [view, setView] = useState<string>(stored?.examType ?? 'full');
  const [compareWithId, setCompareWithId] = useState(opening.compareWithId);
  const saveButton = useRef<HTMLButtonElement>(null);
  // What was typed before midnight stays editable, and becomes a new exam.
  const isEditable = !opening.colleague && (!stored || stored.isEditable || draft !== undefined);
  // Undefined until an exam is chosen, or if the chosen id isn't in the list. The comparison is
  // then undefined too, and the grid shows no change marks.
  const earlier = exams.find(({ id }) => id === compareWithId);
  const comparison = useMemo(
    () => earlier && comparePerioExams(earlier.data, exam.data),
    [earlier, exam.data],
  );

  // State and draft receive the same content, built on the exam of this render. Two calls within
  // one event would both start from it and the second would undo the first, so fields that change
  // together belong in one call.
  function change(fields: Partial<Draft>) {
    setExam({ ...exam, ...fields });
    setDraft({ ...exam, ...fields });
  }
  // The grid and the BPE panel take a missing handler as read-only, so this one value decides for
  // both.
  const onChange = isEditable ? (data: PerioChartData) => change({ data }) : undefined;

  // The merge starts from exam.begun and not from stored, which may have been refetched since.
  // Measured against a newer base, values that a colleague saved meanwhile would look as if they
  // had been undone here.
  const update = useRecordEdit('update-perio-exam', {
    record: exam.begun ?? null,
    read: valuesOfExam,
    write(values) {
      // The type is worked out from the merged data, because the merge can bring in measurements
      // that weren't typed here. The id can be taken from stored without a check, as the save
      // calls update just when stored exists.
      const merged = examOfValues(values);
      return { ...merged, id: stored!.id, patientId, examType: typeOf(merged.data) };
    },
    describe: describePerioField(t),
  });
  // The fallback to 'full' is for a stored exam from which nothing recorded is left; a new exam in
  // that state is refused before it gets this far.
  const typeOf = (data: PerioChartData) => examTypeOf(data, dentition) ?? 'full';

  const save = useMutation({
    async mutationFn() {
      // Refuses an empty new exam. Teeth carried over from earlier exams are passed along as the
      // dentition, so that they can be told from new findings.
      if (!stored && !examTypeOf(exam.data, dentition))
        throw new ExplainedError(t('perioChart.nothing', 'Rien n’a encore été relevé.'));
      const { data, examDate } = exam;
      const body = { data, examDate, patientId, examType: typeOf(data) };
      // An update that reports 0 changes didn't reach the stored exam, for instance because it can
      // no longer be edited. What was typed is then added as a new exam below instead of being
      // lost.
      const isUpdated = stored && (await update(valuesOfExam(exam))).changes > 0;
      // Reached for a new exam and after an update without changes. The callback takes the id of
      // the inserted row and sends the same body as an update of that row, with null as its base.
      if (!isUpdated)
        await create('add-perio-exam', body, ({ lastInsertRowId: id }) =>
          request('update-perio-exam', { ...body, id, base: null }),
        );
      // True when a stored exam was saved as a copy, which picks the message that explains it. For
      // a new exam this is undefined, and the ordinary message follows.
      return stored && !isUpdated;
    },
    onSuccess(isCopy) {
      notifySuccess(
        isCopy
          ? t(
              'perioChart.savedAsNew',
              'L’examen d’origine ne se modifie plus : votre saisie est enregistrée comme nouvel examen.',
            )
          : t('perioChart.saved', 'L’examen est enregistré.'),
      );
      close();
    },
    onError: notifyError,
  });
  // The keyboard shortcuts reach this even when the form is read-only and has no save button,
  // hence the first check. The second keeps a repeated key press from saving the exam twice.
  const submit = () => isEditable && !save.isPending && save.mutate();

  const print = useMutation({
    async mutationFn() {
      // Both requests run at the same time, and a failure of either one ends the printing with an
      // error message.
      const [card, own] = await Promise.all([
        request('get-patient', { id: patientId }),
        request('get-doctor', {}),
      ]);
      // The heading and chart come from the edited copy, so a print includes what hasn't been
      // saved yet. A colleague's exam carries the colleague's name; otherwise the name is put
      // together from the parts that exist.
      const heading = {
        patientName: card ? fullName(card) : '',
        birthDate: card ? shownIdentity(card).birth_date : null,
        examDate: exam.examDate,
        doctorName: opening.colleague?.name ?? [own?.surname, own?.name].filter(Boolean).join(' '),
      };
      return printDocument({ html: buildPerioChartHtml(exam.data, heading, t), pageSize: 'A4' }, doctor);
    },
    // Any outcome other than 'printed' passes without a message, as it isn't an error.
    onSuccess: (outcome) =>
      outcome === 'printed' &&
      notifySuccess(t('perioChart.printed', 'Le charting est envoyé à l’imprimante.')),
    onError: notifyError,
  });

  // Exams offered for comparison: full ones, not the exam itself, and dated no later than it. The
  // days are compared as text, which follows time for year-month-day strings. Changing the exam's
  // date therefore changes the choice.
  const others = exams.filter(
    ({ id, examType, examDate }) => id !== stored?.id && examType === 'full' && examDate <= exam.examDate,
  );
  const dateLabel = t('perioChart.print.date', 'Date de l’examen');
  // In the grid, the exam chosen for comparison also supplies the grey hints, with the previous
  // full exam as the fallback. Escape in the grid moves the focus to the save button.
  return (
    <Stack
      gap="xs"
      mih="calc(90dvh - 4.75rem)"
      onKeyDown={getHotkeyHandler([
        ['mod+S', submit],
        ['mod+Enter', submit],
      ])}
    >
      <Group gap="sm">
        <SegmentedControl
          value={view}
          onChange={setView}
          data={[
            { value: 'full', label: t('perioChart.view.full', 'Charting') },
            { value: 'bpe', label: t('perioChart.bpe.short', 'Dépistage (BPE)') },
            { value: 'trends', label: t('perioChart.view.trends', 'Évolution') },
          ]}
        />
        {isEditable ? (
          <DateField
            means="last"
            w="9rem"
            aria-label={dateLabel}
            value={exam.examDate}
            onChange={(examDate) => examDate && change({ examDate })}
          />
        ) : (
          <Text fw={600} title={dateLabel}>
            {printedDay(exam.examDate)}
          </Text>
        )}
        {others.length > 0 && (
          <Select
            w="15.5rem"
            clearable
            aria-label={t('perioChart.history.compare', 'Comparer')}
            placeholder={t('perioChart.history.compare', 'Comparer')}
            data={others.map(({ id, examDate }) => ({
              value: String(id),
              label: t('perioChart.comparedWith', 'Comparé au {{day}}', { day: printedDay(examDate) }),
            }))}
            value={earlier ? String(earlier.id) : null}
            onChange={(id) => setCompareWithId(id ? Number(id) : undefined)}
          />
        )}
        <Group gap="xs" ml="auto">
          <Button variant="default" onClick={cancel}>
            {t('ui.close', 'Fermer')}
          </Button>
          <Button variant="default" loading={print.isPending} onClick={() => print.mutate()}>
            {t('perioChart.printButton', 'Imprimer')}
          </Button>
          {isEditable && (
            <Button ref={saveButton} loading={save.isPending} onClick={submit}>
              {t('growthPercentiles.save', 'Enregistrer')}
            </Button>
          )}
        </Group>
      </Group>
      {view === 'bpe' && <PerioBpePanel exam={exam.data} onChange={onChange} />}
      {view === 'trends' && <PerioTrendsPanel exams={exams} />}
      {view === 'full' && (
        <>
          <PerioIndicesPanel exam={exam.data} />
          <Text size="xs" c="dimmed">
            {comparison &&
              `${t('perioChart.compare.counts', '{{increasedCount}} sites aggravés, {{decreasedCount}} améliorés (2 mm ou plus).', { ...comparison })} `}
            {isEditable
              ? t(
                  'perioChart.keys',
                  '0–9 valeur · + dizaine · − marge négative · ↑↓ marge ou sondage · b saignement · p plaque · s suppuration · m mobilité · f furcation · x dent absente · Entrée reprend la valeur grise · Ctrl+S enregistre',
                )
              : (opening.colleague?.name ??
                t('perioChart.locked', 'Un examen ne se modifie que le jour de sa saisie.'))}
          </Text>
          <PerioChartGrid
            exam={exam.data}
            onChange={onChange}
            previous={(earlier ?? previous)?.data}
            deltas={comparison?.deltas}
            onLeave={() => saveButton.current?.focus()}
          />
        </>
      )}
    </Stack>
  );
}

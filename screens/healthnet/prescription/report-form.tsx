/*
 * Lets the user fill in and print one of two reports on a course. A field shows what was typed, or
 * else what is stored or proposed. A keystroke goes into the typed values and schedules a save of
 * the whole report; printing saves first and opens the sheet after that has succeeded. When the
 * course changes, typed values that match the stored ones are dropped, and those fields follow the
 * course again.
 */
import { Button, SimpleGrid, Stack, Text, Textarea, TextInput } from '@mantine/core';
import { IconPrinter } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import type { OrdonnanceRecord, ReportKind } from '#shared/healthnet/records.ts';
import {
  courseActDates,
  dieteticReportDefaults,
  type ReportValues,
  reportMeasures,
  reportTitles,
  textsOfReport,
} from '#shared/healthnet/reports.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { useBmiFormula } from '../../record/store/record.ts';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { useAutosave } from '../../ui/forms/autosave.ts';
import { useRequiredFields } from '../../ui/forms/required-fields.ts';
import { useToday } from '../../ui/today.ts';
import { SheetDialog } from '../sheet-dialog.tsx';

interface Props {
  kind: ReportKind;
  course: OrdonnanceRecord;
  coursesOfPatient: readonly OrdonnanceRecord[];
  /** The patient's problems, which the report begins with. */
  problems: string;
  config: HealthNetConfig;
}

/** A report to the prescriber. It is saved while it is typed. Its words are those of the sheet, in French. */
export function DieteticReportForm({ kind, course, coursesOfPatient, problems, config }: Props) {
  const { t } = useTranslation();
  // Holds just the fields that were touched. An emptied field is held as '', which is not the same
  // as missing: it hides the stored text instead of letting it show through.
  const [typed, setTyped] = useState<ReportValues>({});
  const bmiFormula = useBmiFormula();
  const stored = dieteticReportDefaults(kind, course, problems, config, bmiFormula);
  // A copy of the course with this report blank, so that the next line gets the proposals without
  // what was saved before.
  const unsaved = { ...course, reports: { ...course.reports, [kind]: {} } };
  // Kept as pairs for reportOf. A field with a proposed text that is now '' is named in emptied;
  // one with an empty proposal isn't.
  const proposed = Object.entries(dieteticReportDefaults(kind, unsaved, problems, config, bmiFormula));
  const values = { ...stored, ...typed };
  // What is stored follows the course again, also when a colleague changes it.
  useEffect(() => {
    // If the user typed A and the course now holds A, the entry goes; if it holds B, the typed A
    // stays and isn't lost. The effect depends on the course because stored is a new object on
    // each render.
    setTyped((typed) =>
      Object.fromEntries(
        Object.entries(typed).filter(([name, value]) => stored[name as keyof ReportValues] !== value),
      ),
    );
  }, [course]);
  // The keys carry the prefix 'values.' because describe below looks fields up by that path. A
  // field without a label is named by its path.
  const labels = new Map(
    [...textsOfReport(kind), ...reportMeasures].map(({ field, label }) => [`values.${field}`, label]),
  );
  const save = useEdit('save-healthnet-report', {
    loaded: { values: course.reports[kind] ?? {} },
    describe: (field) => ({ name: labels.get(field) ?? field }),
    // Replaces the typed values as a whole; if no values come along, nothing counts as typed any
    // more.
    onChosen: ({ values = {} }) => setTyped(values as ReportValues),
  });
  const [isPrinted, setPrinted] = useState(false);
  const form = useRef<HTMLDivElement>(null);
  const checkRequired = useRequiredFields(form);
  /** Names the proposed texts that were taken out as well, or they would be proposed again. */
  const reportOf = (values: ReportValues) => ({
    values: values as Record<string, string>,
    emptied: proposed.flatMap(([name, text]) => (text && !values[name as keyof ReportValues] ? name : [])),
  });
  // Used by the autosave and by printing, so both send a report of the same shape.
  const saveAll = (report: ReturnType<typeof reportOf>) => save({ id: course.id, kind, ...report });
  // Also when the dialog closes over a field that still has the focus.
  const autosave = useAutosave(saveAll);
  // Printing saves the current values itself and doesn't wait for a scheduled autosave.
  const print = useMutation({
    mutationFn: saveAll,
    onError: notifyError,
    // Opening the sheet any sooner could show the report as it was before this save. After an
    // error it isn't opened.
    onSuccess: () => setPrinted(true),
  });
  // Ties a field to its value and its saving. A missing value becomes '', which keeps the input
  // controlled from the first render.
  const field = (name: keyof ReportValues) => ({
    value: values[name] ?? '',
    onChange({ currentTarget: { value } }: { currentTarget: { value: string } }) {
      // The values of this render don't have the new text yet, so it is laid over them once more
      // for the autosave. Without that, each save would lack the last keystroke.
      setTyped((before) => ({ ...before, [name]: value }));
      autosave.schedule(reportOf({ ...values, [name]: value }));
    },
  });
  // The ref gives the check for required fields the element to look in, and nothing is saved or
  // printed unless that check passes. A text is marked as required if it has the key isRequired at
  // all, whatever its value.
  return (
    <Stack gap="lg" ref={form}>
      <Text fw={600}>Concerne : {reportTitles[kind]}</Text>
      <SimpleGrid cols={2} spacing="lg">
        {textsOfReport(kind).map(({ field: name, label, ...text }) => (
          <Textarea
            key={name}
            label={label}
            required={'isRequired' in text}
            autosize
            minRows={2}
            maxRows={8}
            {...field(name)}
          />
        ))}
      </SimpleGrid>
      <Text fw={600}>
        {kind === 'rap1' ? 'Mesures anthropométriques' : 'Évolution des mesures anthropométriques'}
      </Text>
      <SimpleGrid cols={reportMeasures.length} spacing="lg">
        {reportMeasures.map(({ field: name, label, unit }) => (
          <TextInput key={name} label={unit ? `${label} (${unit})` : label} {...field(name)} />
        ))}
      </SimpleGrid>
      <ActDates {...{ kind, course, coursesOfPatient }} />
      <Button
        variant="default"
        style={{ alignSelf: 'end' }}
        leftSection={<IconPrinter size={16} />}
        loading={print.isPending}
        onClick={() => checkRequired() && print.mutate(reportOf(values))}
      >
        {t('commonButtons.print', 'Imprimer')}
      </Button>
      {isPrinted && <PrintedReport kind={kind} id={course.id} onClose={() => setPrinted(false)} />}
    </Stack>
  );
}

function ActDates({ kind, course, coursesOfPatient }: Pick<Props, 'kind' | 'course' | 'coursesOfPatient'>) {
  const today = useToday();
  // Without a limit, slice takes all the dates; with 1 it takes the first. No date at all gives an
  // empty text, which is replaced by a dash.
  const datesOf = (act: string, most?: number) =>
    courseActDates(course, coursesOfPatient, act, today).slice(0, most).map(printedDay).join(', ') || '—';
  // The first report names one date each for ZD11 and ZD12, the final one all dates of ZD13 and
  // ZD21.
  return (
    <Text c="dimmed">
      {kind === 'rap1'
        ? `ZD11 : ${datesOf('ZD11', 1)} · ZD12 : ${datesOf('ZD12', 1)}`
        : `ZD13 : ${datesOf('ZD13')} · ZD21 : ${datesOf('ZD21')}`}
    </Text>
  );
}

/**
 * A component of its own, so that the sheet is asked for when it is mounted after the save, and
 * not along with the form.
 */
function PrintedReport({ id, kind, onClose }: { id: number; kind: ReportKind; onClose(): void }) {
  return (
    <SheetDialog
      title={reportTitles[kind]}
      by={useAnswer('get-printed-healthnet-report', { id, kind })}
      onClose={onClose}
    />
  );
}

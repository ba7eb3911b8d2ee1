import { Button, SimpleGrid, Stack, Text, Textarea, TextInput } from '@mantine/core';
import { IconPrinter } from '@tabler/icons-react';
import { useRef, useState } from 'react';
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
import { useAction, useAnswer } from '../../data/operations.ts';
import { useRequiredFields } from '../../ui/required-fields.ts';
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

/** A report to the prescriber. Each field is saved when it is left. Its words are those of the sheet, in French. */
export function DieteticReportForm({ kind, course, coursesOfPatient, problems, config }: Props) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState<ReportValues>({});
  const values = { ...dieteticReportDefaults(kind, course, problems, config), ...typed };
  const save = useAction('save-healthnet-report');
  const [isPrinted, setPrinted] = useState(false);
  const form = useRef<HTMLDivElement>(null);
  const checkRequired = useRequiredFields(form);
  const saveAll = () => save.mutateAsync({ id: course.id, kind, values: values as Record<string, string> });
  // Its failure is told by the action; what was typed stays.
  const leave = () => Object.keys(typed).length > 0 && void saveAll().catch(() => {});
  const print = async () => {
    if (!checkRequired()) return;
    await saveAll().then(
      () => setPrinted(true),
      () => {},
    );
  };
  const field = (name: keyof ReportValues) => ({
    value: values[name] ?? '',
    onChange: ({ currentTarget: { value } }: { currentTarget: { value: string } }) =>
      setTyped((before) => ({ ...before, [name]: value })),
    onBlur: leave,
  });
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
        loading={save.isPending}
        onClick={print}
      >
        {t('commonButtons.print', 'Imprimer')}
      </Button>
      {isPrinted && <PrintedReport kind={kind} id={course.id} onClose={() => setPrinted(false)} />}
    </Stack>
  );
}

function ActDates({ kind, course, coursesOfPatient }: Pick<Props, 'kind' | 'course' | 'coursesOfPatient'>) {
  const today = useToday();
  const datesOf = (act: string, most?: number) =>
    courseActDates(course, coursesOfPatient, act, today).slice(0, most).map(printedDay).join(', ') || '—';
  return (
    <Text c="dimmed">
      {kind === 'rap1'
        ? `ZD11 : ${datesOf('ZD11', 1)} · ZD12 : ${datesOf('ZD12', 1)}`
        : `ZD13 : ${datesOf('ZD13')} · ZD21 : ${datesOf('ZD21')}`}
    </Text>
  );
}

function PrintedReport({ id, kind, onClose }: { id: number; kind: ReportKind; onClose(): void }) {
  return (
    <SheetDialog
      title={reportTitles[kind]}
      by={useAnswer('get-printed-healthnet-report', { id, kind })}
      onClose={onClose}
    />
  );
}

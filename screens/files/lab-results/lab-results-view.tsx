/*
 * Parses a lab result document and shows it as a report: the status, a folding block of details,
 * then one `LabSection` for each laid out section. `labCards` supplies the cards for the details.
 * `isPatientMatched` decides where the patient's card goes: inside the fold when the patient is
 * known, or above it when somebody still has to compare the identity.
 */
import { Divider, Group, Paper, Stack, Text, Title } from '@mantine/core';
import { IconChevronRight } from '@tabler/icons-react';
import { useMemo } from 'react';
import { type LabCard, labCards, layOutSections, printedLabDate } from '#shared/labs/layout.ts';
import { readLabReport } from '#shared/labs/report.ts';
import classes from './lab-results.module.css';
import { LabSection } from './lab-section.tsx';
import { LabStatus } from './lab-status.tsx';

interface Props {
  /** The document's text or, better, its bytes: they aren't always UTF-8. */
  xmlContent: string | Uint8Array;
  /** False puts the patient whom the report names in front, for filing. */
  isPatientMatched?: boolean;
  /** Without it the view grows with its content. */
  scrollAreaHeight?: number;
}

/** A lab result XML as a readable report. It is French in every language. `printableLabReport` prints the same. */
export function LabResultsView({ xmlContent, isPatientMatched = true, scrollAreaHeight }: Props) {
  // Parsed again only when `xmlContent` is another value. Bytes are compared by identity, so a
  // caller should keep the same array between renders.
  const report = useMemo(() => readLabReport(xmlContent), [xmlContent]);
  // A document that can't be read ends here with a message, and the code below can rely on a
  // report.
  if (!report)
    return (
      <Text c="var(--mantine-color-error)" p="lg" role="alert" lang="fr">
        Impossible de parser le fichier XML
      </Text>
    );
  const { patient, laboratory, doctor, examination } = labCards(report);
  // Parts that are missing or false are filtered out before joining. A matched patient and a
  // laboratory without a date give "name · laboratory", and with no part left the line reads
  // "Détails".
  const summary = [isPatientMatched && patient.name, laboratory.name, printedLabDate(report.examinationDate)];
  return (
    <Stack gap="sm" lang="fr" className={classes.report} h={scrollAreaHeight}>
      <Group justify="space-between">
        <Title order={2}>Résultats de laboratoire</Title>
        <LabStatus status={report.status} isInReport />
      </Group>
      {!isPatientMatched && <Card card={patient} maxWidth={320} />}
      <details className={classes.details}>
        <summary>
          <IconChevronRight size={16} />
          <Text component="span" c="dimmed" truncate>
            {summary.filter(Boolean).join(' · ') || 'Détails'}
          </Text>
        </summary>
        <div className={classes.cards}>
          {[...(isPatientMatched ? [patient] : []), laboratory, doctor, examination].map((card) => (
            <Card key={card.title} card={card} />
          ))}
        </div>
        {report.recordComments && <Text className={classes.lines}>{report.recordComments}</Text>}
      </details>
      <Divider />
      {layOutSections(report.sections).map((section, index) => (
        <LabSection key={index} section={section} />
      ))}
    </Stack>
  );
}

/**
 * The lines are one text joined by line breaks, so they show as separate lines only while the
 * `lines` class preserves white space.
 */
function Card({ card: { title, name, lines }, maxWidth }: { card: LabCard; maxWidth?: number }) {
  return (
    <Paper p="sm" maw={maxWidth}>
      <Text size="xs" c="dimmed">
        {title}
      </Text>
      {name && <Text fw={600}>{name}</Text>}
      <Text className={classes.lines}>{lines.join('\n')}</Text>
    </Paper>
  );
}

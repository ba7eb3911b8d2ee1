/*
 * Shows the reply to a request, or a line on how far the request has come while there is none. A
 * reply is drawn as a summary of facts, the anomalies of the whole and a table of its lines, whose
 * own anomalies stand under their labels. Two findings shape all this: whether the decision is
 * 'SUS', and whether the lines share one rate. A shared rate stands once in the summary, and
 * differing rates get a column in the table.
 */
import { Badge, Group, Stack, Table } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import type { HealthNetReply, HealthNetReplyLine, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import type { Column } from '../../ui/lists/data-table.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { AnomalyList } from './anomaly-list.tsx';
import { Fact } from './sent-prescription.tsx';

interface Props {
  course: OrdonnanceRecord;
  config: HealthNetConfig;
}

/** What the CNS has answered to the request for a title. */
export function CnsReplyView({ course, config }: Props) {
  const { t } = useTranslation();
  const { reply, status, sentAt } = course;
  // The reply is tested before the status, so it is shown whatever the status says. Without one, a
  // status other than 'sent' or 'queued' means that nothing has been asked yet.
  if (!reply) {
    return (
      <Empty>
        {status === 'sent'
          ? t('healthNet.reply.sentOn', 'Demandé à la CNS le {{date}}. Elle n’a pas encore répondu.', {
              date: printedDay(sentAt),
            })
          : status === 'queued'
            ? t('healthNet.status.queued', 'En attente d’envoi')
            : t('healthNet.reply.notSent', 'Rien n’a encore été demandé à la CNS.')}
      </Empty>
    );
  }
  return (
    <Stack gap="lg">
      <Summary course={course} reply={reply} />
      <AnomalyList anomalies={reply.anomalies} />
      <ReplyLines course={course} reply={reply} config={config} />
    </Stack>
  );
}

function Summary({ course, reply }: { course: OrdonnanceRecord; reply: HealthNetReply }) {
  const { t } = useTranslation();
  const rate = commonRate(reply);
  // With source 'titre' the summary says who asked for the title, in place of the date of the
  // decision. The validity depends on its end alone. The rate is compared with null because 0 is a
  // rate as well and would be hidden by a plain truth test.
  return (
    <Group gap="xl" align="start">
      <Fact label={t('healthNet.reply.titre', 'Titre')}>{reply.titre}</Fact>
      {course.source === 'titre' ? (
        <Fact label={t('healthNet.titre.requestedBy', 'Demandé par')}>
          {course.titreBy === 'patient'
            ? t('healthNet.titre.byPatient', 'Le patient')
            : t('healthNet.titre.byOther', 'Un autre prestataire')}
        </Fact>
      ) : (
        <Fact label={t('healthNet.reply.decisionOf', 'Décision du')}>{printedDay(reply.decisionDate)}</Fact>
      )}
      {reply.validTo && (
        <Fact label={t('healthNet.reply.validity', 'Validité')}>
          {[reply.validFrom, reply.validTo].map(printedDay).join(' – ')}
        </Fact>
      )}
      {rate !== null && <Fact label={t('healthNet.reply.taux', 'Taux')}>{rate} %</Fact>}
    </Group>
  );
}

/**
 * Any decision other than 'SUS' counts as decided. While this is false, neither granted counts nor
 * rates are shown.
 */
const isDecided = ({ decision }: HealthNetReply) => decision !== 'SUS';

/** The rate of all lines, or null if they differ. */
function commonRate(reply: HealthNetReply): number | null {
  // The set keeps each rate once: 88 and 88 leave one value, 88 and 100 leave two and give null. A
  // reply without lines leaves none and gives null too.
  const rates = new Set(reply.lines.map(({ taux }) => taux));
  // An undecided reply gives null even if its lines agree. The size of 1 is what makes the first
  // element certain to exist.
  return isDecided(reply) && rates.size === 1 ? [...rates][0]! : null;
}

function ReplyLines({ course, reply, config }: Props & { reply: HealthNetReply }) {
  const { t } = useTranslation();
  const decided = isDecided(reply);
  // One differing line is enough to make this false: 8 of 8 and 4 of 6 show the requested counts
  // for both lines. For a decided reply without lines it is true.
  const isAsRequested = decided && reply.lines.every(({ authorized, requested }) => authorized === requested);
  // Head and body are both drawn from this list, so a column can't have a title without cells. The
  // titles serve as React keys and must differ from each other.
  const columns: (Pick<Column<HealthNetReplyLine>, 'title' | 'align'> & {
    show(line: HealthNetReplyLine): React.ReactNode;
  })[] = [
    { title: t('healthNet.reply.acte', 'Acte'), show: ({ code }) => <strong>{code}</strong> },
    {
      title: t('healthNet.reply.label', 'Libellé'),
      show: ({ code, anomalies }) => (
        <>
          {config.labels.acts[code]}
          <AnomalyList anomalies={anomalies} />
        </>
      ),
    },
  ];
  // Left out when it would repeat the granted counts line by line. An undecided reply always has
  // it, as it is then the one count shown.
  if (!isAsRequested) {
    columns.push({
      title: t('healthNet.reply.requested', 'Demandé'),
      align: 'end',
      show: ({ requested }) => requested,
    });
  }
  if (decided) {
    columns.push({
      title: t('healthNet.reply.authorized', 'Accordé'),
      align: 'end',
      // Fewer than requested stands out in bold and in the error colour; an equal or higher count
      // stays plain.
      show: ({ authorized, requested }) =>
        authorized < requested ? (
          <strong style={{ color: 'var(--mantine-color-error)' }}>{authorized}</strong>
        ) : (
          authorized
        ),
    });
    // The decision is known in this branch, so null can't stem from 'SUS' here: the rates differ,
    // or there are no lines.
    if (commonRate(reply) === null)
      columns.push({
        title: t('healthNet.reply.taux', 'Taux'),
        align: 'end',
        show: ({ taux }) => `${taux} %`,
      });
    // Asked of the course and not of the reply: without a declared accident, each line would
    // otherwise say that it wasn't recognized.
    if (course.accident) {
      columns.push({
        title: t('healthNet.ordonnance.accident', 'Accident'),
        show: ({ accident }) => (
          <Badge variant="light" color={accident ? 'green' : 'gray'}>
            {accident
              ? t('healthNet.reply.accidentRecognized', 'Reconnu')
              : t('healthNet.reply.accidentNotRecognized', 'Non reconnu')}
          </Badge>
        ),
      });
    }
  }
  // The row key joins reference and code, so that pair has to be unique within a reply.
  return (
    <Table withTableBorder>
      <Table.Thead>
        <Table.Tr>
          {columns.map(({ title, align }) => (
            <Table.Th key={title} ta={align}>
              {title}
            </Table.Th>
          ))}
        </Table.Tr>
      </Table.Thead>
      <Table.Tbody>
        {reply.lines.map((line) => (
          <Table.Tr key={line.reference + line.code}>
            {columns.map(({ title, align, show }) => (
              <Table.Td key={title} ta={align}>
                {show(line)}
              </Table.Td>
            ))}
          </Table.Tr>
        ))}
      </Table.Tbody>
    </Table>
  );
}

/*
 * Shows what an import would do before it runs, with the records in one section and the people in
 * another. Everything comes from one `review`: its `survey` counts records, notes and what can't
 * be imported, and its `people` counts persons by group. From here the user can go back to the
 * choices, look into a group, choose patients, answer the open questions and start the run. The
 * only state kept here is which dialog is open.
 */
import { Alert, Anchor, Button, Group, Table, Text } from '@mantine/core';
import { IconAlertTriangle, IconCircleCheck } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownAmount } from '../billing/history/amounts.ts';
import { formatNumber } from '../data/numbers.ts';
import { refusalText } from '../data/refusals.ts';
import { colon } from '../data/text.ts';
import { formatSize } from '../ui/file-size.ts';
import { Section } from '../ui/pages/section.tsx';
import { ChoosePeopleDialog } from './choose-people-dialog.tsx';
import { CountsTable } from './counts-table.tsx';
import { LeftOutNotice } from './left-out-notice.tsx';
import { noteNames, type Review } from './names.ts';
import { PeopleDialog } from './people-dialog.tsx';
import { Questions } from './questions.tsx';
import { RunButton } from './run-button.tsx';

interface Props {
  review: Review;
  /** Goes back to the choices. */
  onChange(): void;
}

/** What the import would do, and what only the user can decide. */
export function ReviewSections({ review, onChange }: Props) {
  const { t } = useTranslation();
  const { survey, people } = review;
  // The survey gives the sizes as a list, and only their sum is shown. A sum of 0 hides the line.
  const documentBytes = survey.documentBytes.reduce((sum, bytes) => sum + bytes, 0);
  // The group whose people are open in a dialog, or null. It is set only from a row of `groups`,
  // and the `!` on the lookup of the dialog's title relies on that.
  const [shown, setShown] = useState<keyof Review['people'] | null>(null);
  const [isChoosing, setChoosing] = useState(false);
  // Needs an entry in `noteNames` for each reason that the survey gives, since there is no other
  // text to fall back on here.
  const reasonOf = (because: string) => t(noteNames[because]!.key, noteNames[because]!.french);
  // Gives the rows of the table in their order, and the titles of the dialogs. The rows overlap
  // and must not be added up: `changed` is a part of `attach`, so 30 known patients of whom 4
  // change are 30 people, not 34. `as const` keeps each group name exact, so that it can be used
  // as a key of `people`. A group with nobody in it gets no row.
  const groups = [
    ['new', t('imports.groups.new', 'Nouveaux patients')],
    ['attach', t('imports.groups.attach', 'Patients déjà dans Vuzo')],
    ['changed', t('imports.groups.changed', 'dont les coordonnées changent')],
    ['join', t('imports.groups.join', 'Fiches en double, réunies')],
    ['renumbered', t('imports.groups.renumbered', 'Nouveau numéro : le leur est celui d’une autre personne')],
    ['withoutNumber', t('imports.groups.withoutNumber', 'Matricule à compléter')],
    ['leave', t('imports.groups.leave', 'Laissés de côté')],
  ] as const;
  // The counts at the top still include the patients left out, which is why a line says how many
  // these are. For what can't be imported, a `count` is shown as a number of elements; without one
  // the record's own `what` stands there. The questions stay as long as there are any, even if all
  // have been answered, so that an answer can still be changed. Both dialogs are mounted only
  // while open, so each opening starts afresh.
  return (
    <>
      <Section title={t('imports.result', 'Ce qui sera importé')}>
        <CountsTable counts={survey.counts} />
        {!Object.keys(survey.counts).length && (
          <Text>{t('imports.nothing', 'Ces choix ne laissent rien à importer.')}</Text>
        )}
        {people.leave > 0 && (
          <Text>
            {t('imports.withLeftOut', 'Les patients laissés de côté y sont encore comptés : {{total}}.', {
              total: formatNumber(people.leave),
            })}
          </Text>
        )}
        {survey.known > 0 && (
          <Text>{`${t('imports.known', 'Éléments déjà importés avant')}${colon()} ${formatNumber(survey.known)}`}</Text>
        )}
        {survey.invoiceTotal > 0 && (
          <Text c="dimmed">
            {t('imports.invoiceTotal', 'Total des factures, sans celles annulées : {{total}} €', {
              total: shownAmount(survey.invoiceTotal),
            })}
            {survey.invoiceDays && ` (${survey.invoiceDays.map(printedDay).join(' — ')})`}
          </Text>
        )}
        {documentBytes > 0 && (
          <Text c="dimmed">
            {t('imports.documentBytes', 'Les documents prennent {{size}}.', {
              size: formatSize(documentBytes),
            })}
          </Text>
        )}
        {review.shortDisks.map(({ code, detail }) => (
          <Alert key={`${code} ${detail.disk}`} color="red" icon={<IconAlertTriangle />}>
            {refusalText(code, detail)}
          </Alert>
        ))}
        <LeftOutNotice
          title={t('imports.staysBehind', 'Ce qui ne peut pas être importé')}
          records={survey.leftOut.records.map(({ count, ...record }) => ({
            ...record,
            what: count ? t('imports.elements', 'Éléments : {{count}}', { count }) : record.what,
          }))}
          counts={survey.leftOut.counts}
          reasonOf={reasonOf}
        />
        <LeftOutNotice
          title={t('imports.goodToKnow', 'Bon à savoir')}
          records={survey.notes.records}
          counts={survey.notes.counts}
          reasonOf={reasonOf}
        />
        <Group>
          <Button variant="default" onClick={onChange}>
            {t('imports.changeChoices', 'Modifier les choix')}
          </Button>
        </Group>
      </Section>
      <Section title={t('imports.people', 'Patients')}>
        <Table>
          <Table.Tbody>
            {groups.map(([group, label]) =>
              people[group] ? (
                <Table.Tr key={group}>
                  <Table.Td>{label}</Table.Td>
                  <Table.Td ta="end">
                    <Anchor
                      component="button"
                      type="button"
                      aria-label={`${label} : ${formatNumber(people[group])}`}
                      onClick={() => setShown(group)}
                    >
                      {formatNumber(people[group])}
                    </Anchor>
                  </Table.Td>
                </Table.Tr>
              ) : null,
            )}
          </Table.Tbody>
        </Table>
        <Group>
          <Button variant="default" onClick={() => setChoosing(true)}>
            {t('imports.choosePeople', 'Choisir les patients')}
          </Button>
        </Group>
        {review.takenOver > 0 && (
          <Text>
            {t('imports.takenOver', 'Décisions reprises d’une vérification précédente : {{total}}', {
              total: formatNumber(review.takenOver),
            })}
          </Text>
        )}
        {people.questions > 0 ? (
          <Questions review={review} />
        ) : (
          <Group gap="xs">
            <IconCircleCheck size={18} color="var(--mantine-color-green-6)" />
            {t('imports.noQuestions', 'Chaque personne a été reconnue sans doute possible.')}
          </Group>
        )}
      </Section>
      {shown && (
        <PeopleDialog
          group={shown}
          title={groups.find(([group]) => group === shown)![1]}
          onClose={() => setShown(null)}
        />
      )}
      {isChoosing && <ChoosePeopleDialog review={review} onClose={() => setChoosing(false)} />}
      <RunButton review={review} />
    </>
  );
}

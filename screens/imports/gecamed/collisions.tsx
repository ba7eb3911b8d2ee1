/*
 * Scans a folder of XML exports for matricules that several people share, and lets the user look
 * at what stands behind each before an import. The folder form starts the scan; its answer feeds
 * the counts, the CSV export and one accordion item per matricule. An item lists its people in a
 * table with their number of records by kind, and a click on a number opens a dialog that fetches
 * the records themselves. The folder of the scan is handed down to that dialog, because the files
 * it asks for are looked up there.
 */
import { Accordion, Anchor, Badge, Button, Group, Stack, Table, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import {
  type CollidingPerson,
  type Collision,
  countOf,
  type PersonKind,
  personKinds,
} from '#shared/imports/collisions.ts';
import { collisionsCsv } from '#shared/imports/collisions-csv.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useRefusedWork, WorkProgress } from '../../ui/pages/work-progress.tsx';
import { FolderForm } from './folder-form.tsx';

/**
 * Labels of the record kinds, used both as column heads and in the title of the dialog. The Record
 * type makes the compiler ask for a label as soon as PersonKind gains a member, so a new kind
 * cannot end up with a nameless column.
 */
const kinds: Record<PersonKind, Words> = {
  consultations: text('gecamedTools.consultations', 'Consultations'),
  texts: text('gecamedTools.prescriptions', 'Ordonnances'),
  fixed_data: text('gecamedTools.fixedTexts', 'Données fixes'),
  files: text('gecamedTools.documents', 'Documents'),
  memos: text('gecamedTools.memos', 'Mémos'),
};

/**
 * Last name first, the maiden name in brackets: Weber, Anna and Muller give "Weber Anna (Muller)".
 * An empty or absent part is falsy and falls out in the filter, so that no "()" and no double
 * space remain: without a maiden name the same person is "Weber Anna".
 */
const nameOf = ({ firstName, lastName, maidenName }: CollidingPerson) =>
  [lastName, firstName, maidenName && `(${maidenName})`].filter(Boolean).join(' ');

/** Different people who have one matricule in an XML export, before anybody imports it. */
export function Collisions() {
  const { t } = useTranslation();
  // The key is the one WorkProgress gets below, so that a refused scan and its progress are about
  // the same work. WorkProgress stays on the page after an error as well, not just while the scan
  // runs.
  const scan = useAction('scan-gecamed-collisions', { onError: useRefusedWork('gecamed-collisions') });
  const save = useAction('save-csv');
  // Undefined until a scan has answered. The counts and the list are held back while another scan
  // is pending, so that old numbers do not stand below the new progress. An answer without
  // collisions turns the third badge green and shows the empty text in place of the accordion.
  const found = scan.data;
  return (
    <Stack maw="80rem">
      <FolderForm
        about={t(
          'gecamedTools.collisionsAbout',
          'Cherche, dans un dossier d’exports XML, les matricules que plusieurs personnes partagent. L’import vous demandera qui est qui ; corrigez-les d’abord dans Gecamed si vous le pouvez.',
        )}
        action={t('gecamedTools.scan', 'Chercher')}
        isRunning={scan.isPending}
        start={(folder) => scan.mutate({ folder })}
      >
        {found && found.collisions.length > 0 && (
          <Button
            variant="default"
            loading={save.isPending}
            onClick={() =>
              save.mutate({
                csvContent: collisionsCsv(found.collisions),
                fileName: `gecamed-matricule-collisions-${new Date().toISOString().slice(0, 10)}.csv`,
              })
            }
          >
            {t('gecamedTools.exportCsv', 'Exporter en CSV')}
          </Button>
        )}
      </FolderForm>
      {(scan.isPending || scan.isError) && <WorkProgress work="gecamed-collisions" />}
      {found && !scan.isPending && (
        <>
          <Group gap="sm">
            <Badge variant="default">
              {t('gecamedTools.files', 'Fichiers : {{count}}', { count: found.files })}
            </Badge>
            <Badge variant="default">
              {t('gecamedTools.patients', 'Patients : {{count}}', { count: found.patients })}
            </Badge>
            <Badge color={found.collisions.length ? 'red' : 'green'}>
              {t('gecamedTools.shared', 'Matricules en double : {{count}}', {
                count: found.collisions.length,
              })}
            </Badge>
            {found.unreadable > 0 && (
              <Badge color="yellow">
                {t('gecamedTools.unreadable', 'Illisibles : {{count}}', { count: found.unreadable })}
              </Badge>
            )}
          </Group>
          {found.collisions.length ? (
            <Accordion multiple chevronPosition="left">
              {found.collisions.map((collision) => (
                <CollisionItem
                  key={collision.matricule}
                  collision={collision}
                  folder={scan.variables?.folder ?? ''}
                />
              ))}
            </Accordion>
          ) : (
            <Empty>{t('gecamedTools.noCollision', 'Aucun matricule n’est partagé.')}</Empty>
          )}
        </>
      )}
    </Stack>
  );
}

/**
 * One shared matricule and the people who have it. A row is keyed by the person's first XML file,
 * so the code counts on at least one file per person and on different first files within an item;
 * the matricule could not serve, being the same for them all. A birthday that printedDay makes
 * nothing of is shown as it came, whereas a missing incident date becomes a dash.
 */
function CollisionItem({
  collision: { matricule, people },
  folder,
}: {
  collision: Collision;
  /**
   * The folder the scan was started with, taken from the variables of the action and not from the
   * text field. The user may have typed another path since, and the files of these people would
   * not be found there.
   */
  folder: string;
}) {
  const { t } = useTranslation();
  // The cell that was clicked, or null while no dialog is open. Person and kind are kept in one
  // value because the dialog needs both, and one without the other would mean nothing. A count of
  // zero is plain text instead of a link, so the dialog is not opened for a kind the person has no
  // records of.
  const [opened, setOpened] = useState<{ person: CollidingPerson; kind: PersonKind } | null>(null);
  return (
    <Accordion.Item value={matricule}>
      <Accordion.Control>
        <Group gap="sm">
          <Text fw="bold">{formatMatricule(matricule)}</Text>
          <Badge color="red">
            {t('gecamedTools.people', '{{count}} personnes', { count: people.length })}
          </Badge>
          <Text c="dimmed">{people.map(nameOf).join(', ')}</Text>
        </Group>
      </Accordion.Control>
      <Accordion.Panel>
        <Table.ScrollContainer minWidth="60rem">
          <Table fz="sm">
            <Table.Thead>
              <Table.Tr>
                <Table.Th>{t('gecamedTools.name', 'Nom')}</Table.Th>
                <Table.Th>{t('gecamedTools.birthDate', 'Date de naissance')}</Table.Th>
                <Table.Th>{t('gecamedTools.insurance', 'Caisse')}</Table.Th>
                <Table.Th>{t('gecamedTools.gecamedId', 'N° Gecamed')}</Table.Th>
                <Table.Th>{t('gecamedTools.firstPhysician', 'Médecin 1ʳᵉ consultation')}</Table.Th>
                <Table.Th>{t('gecamedTools.lastIncident', 'Dernier incident')}</Table.Th>
                {personKinds.map((kind) => (
                  <Table.Th key={kind} ta="right">
                    {t(kinds[kind].key, kinds[kind].french)}
                  </Table.Th>
                ))}
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {people.map((person) => (
                <Table.Tr key={person.xmlFiles[0]}>
                  <Table.Td miw="14rem">{nameOf(person)}</Table.Td>
                  <Table.Td>{printedDay(person.birthday) || person.birthday}</Table.Td>
                  <Table.Td>{person.insurance}</Table.Td>
                  <Table.Td>{person.gecamedId ?? '—'}</Table.Td>
                  <Table.Td>{person.firstPhysicianId ?? '—'}</Table.Td>
                  <Table.Td>{printedDay(person.latestIncidentDate) || '—'}</Table.Td>
                  {personKinds.map((kind) => (
                    <Table.Td key={kind} ta="right">
                      {countOf(person, kind) ? (
                        <Anchor component="button" type="button" onClick={() => setOpened({ person, kind })}>
                          {countOf(person, kind)}
                        </Anchor>
                      ) : (
                        <Text c="dimmed">0</Text>
                      )}
                    </Table.Td>
                  ))}
                </Table.Tr>
              ))}
            </Table.Tbody>
          </Table>
        </Table.ScrollContainer>
        {opened && <RecordsDialog {...opened} folder={folder} onClose={() => setOpened(null)} />}
      </Accordion.Panel>
    </Accordion.Item>
  );
}

/**
 * Shows the records of one person and one kind. It is mounted only while a cell is chosen, so the
 * records are asked for on the click and not for the whole table beforehand. A date that cannot be
 * printed appears as it was written, and a missing date or text as a dash; line breaks in the text
 * are kept by the pre-wrap style.
 */
function RecordsDialog({
  person,
  kind,
  folder,
  onClose,
}: {
  person: CollidingPerson;
  kind: PersonKind;
  folder: string;
  onClose(): void;
}) {
  const { t } = useTranslation();
  // Sends the whole list of the person's files, since the records of one person may be spread over
  // several exports.
  const records = useAnswer('get-gecamed-person-records', { folder, files: person.xmlFiles, kind });
  return (
    <Dialog
      size="wide"
      title={`${t(kinds[kind].key, kinds[kind].french)} — ${nameOf(person)}`}
      onClose={onClose}
      closeOnClickOutside
    >
      <Answered by={records} empty={<Empty>{t('gecamedTools.noContent', 'Aucun contenu.')}</Empty>}>
        {(found) => (
          <Stack>
            {found.map(({ date, text: written }, index) => (
              <div key={index}>
                <Text fw="bold">{printedDay(date) || date || '—'}</Text>
                <Text style={{ whiteSpace: 'pre-wrap' }}>{written || '—'}</Text>
              </div>
            ))}
          </Stack>
        )}
      </Answered>
    </Dialog>
  );
}

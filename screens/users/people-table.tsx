/*
 * Shows who may work for which doctor as a grid, and changes that access from its cells.
 * PeopleTable narrows the view to the visible doctors and people, then hands each pair to a Cell,
 * which decides whether the viewer may change it and which action a tick starts. Clicking a name
 * opens the person card, and a heading can open the sign-in log. The grid keeps no copy of the
 * access data: ticks follow the view passed in.
 */
import {
  ActionIcon,
  Alert,
  Badge,
  Checkbox,
  Group,
  Paper,
  Switch,
  Table,
  Text,
  Tooltip,
  UnstyledButton,
} from '@mantine/core';
import { IconCheck, IconHistory, IconLock } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../data/operations.ts';
import { useDoctorName } from '../shell/context.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import classes from './people-table.module.css';
import { PersonCard } from './person-card.tsx';
import type { PracticeDoctor, PracticePerson, PracticeUsers } from './practice.ts';
import { SignInLogModal } from './sign-in-log-modal.tsx';
import { personDisplayName } from './words.ts';

/** A line for each person, a column for each doctor: a tick lets the person work there. */
export function PeopleTable({ view }: { view: PracticeUsers }) {
  const { t } = useTranslation();
  const [withArchived, setWithArchived] = useState(false);
  // Holds the uuid and not the person, so the open card is looked up again in each new view.
  const [open, setOpen] = useState<string | null>(null);
  const [log, setLog] = useState<PracticeDoctor | null>(null);
  const doctors = view.doctors.filter(({ archived }) => withArchived || !archived);
  // Somebody whose doctors are all archived has no line until the archived doctors are switched
  // on, since that line would have no tick in it.
  const people = view.people.filter(({ signIns }) => doctors.some(({ code }) => signIns[code]));
  // Counted over all doctors and not over the visible ones, so the switch stays on screen in both
  // positions.
  const archived = view.doctors.filter(({ archived }) => archived).length;
  // Undefined when nobody is open, and also once the open person has dropped out of the visible
  // list, for example after losing the last access. The card then disappears by itself.
  const person = people.find(({ uuid }) => uuid === open);
  return (
    <>
      <Paper className={classes.scroller}>
        <Table className={classes.table} highlightOnHover>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('userManagement.person', 'Personne')}</Table.Th>
              {doctors.map((doctor) => (
                <Table.Th key={doctor.code}>
                  <DoctorHeading doctor={doctor} onLog={() => setLog(doctor)} />
                </Table.Th>
              ))}
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {people.map((each) => (
              <Table.Tr key={each.uuid}>
                <Table.Th scope="row">
                  <UnstyledButton className={classes.person} onClick={() => setOpen(each.uuid)}>
                    <span>{personDisplayName(t, each)}</span>
                    {each.me && (
                      <Text span c="dimmed">
                        {t('userManagement.me', 'vous')}
                      </Text>
                    )}
                    {Object.values(each.signIns).some((signIn) => signIn?.isAdmin) && (
                      <Badge>{t('userManagement.adminBadge', 'Administrateur')}</Badge>
                    )}
                  </UnstyledButton>
                </Table.Th>
                {doctors.map((doctor) => (
                  <Table.Td key={doctor.code}>
                    <Cell view={view} person={each} doctor={doctor} />
                  </Table.Td>
                ))}
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Paper>
      <PasswordsElsewhere doctors={view.elsewhere} />
      {archived > 0 && (
        <Switch
          mt="md"
          label={t('multiDb.archivedDoctors', 'Médecins archivés ({{count}})', { count: archived })}
          checked={withArchived}
          onChange={(event) => setWithArchived(event.currentTarget.checked)}
        />
      )}
      {person && <PersonCard view={view} doctors={doctors} person={person} onClose={() => setOpen(null)} />}
      {log && <SignInLogModal doctor={log} onClose={() => setLog(null)} />}
    </>
  );
}

/** A password that is changed here stays the old one on another server, which then shows nothing of its patients. */
function PasswordsElsewhere({ doctors }: { doctors: string[] }) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  // Nothing is asked while the list is empty. Until an answer is there, found falls back to an
  // empty list and no notice is shown.
  const { data: found = [] } = useAnswer(
    'get-doctors-with-passwords',
    { doctors },
    { enabled: doctors.length > 0 },
  );
  if (found.length === 0) return null;
  return (
    <Alert color="yellow" mt="md">
      {t('userManagement.elsewhere', {
        count: found.length,
        d: found.map(nameOf).join(', '),
        defaultValue_one:
          '{{d}} a son propre serveur et ses propres mots de passe. Si vous en changez un ici, ouvrez ensuite son compte avec l’ancien et changez-le là aussi : sinon, ses patients n’apparaissent plus.',
        defaultValue_other:
          '{{d}} ont un autre serveur et leurs propres mots de passe. Si vous en changez un ici, ouvrez ensuite leurs comptes avec l’ancien et changez-le là aussi : sinon, leurs patients n’apparaissent plus.',
      })}
    </Alert>
  );
}

/**
 * Shows one of three states beside the name: a doctor without users gets a remark, one with users
 * where the viewer is administrator gets the log button, and the others get a lock. The archived
 * badge is independent of these.
 */
function DoctorHeading({ doctor, onLog }: { doctor: PracticeDoctor; onLog(): void }) {
  const { t } = useTranslation();
  const logTitle = t('userManagement.logsTitle', 'Journal');
  return (
    <Group gap="xs" wrap="nowrap">
      <Tooltip label={doctor.name}>
        <span className={classes.doctor}>{doctor.shortName}</span>
      </Tooltip>
      {doctor.archived && <Badge color="gray">{t('multiDb.archived', 'Archivé')}</Badge>}
      {!doctor.hasUsers && (
        <Text size="xs" c="dimmed">
          {t('userManagement.noUsers', 'sans mot de passe')}
        </Text>
      )}
      {doctor.hasUsers && doctor.admin && (
        <Tooltip label={logTitle}>
          <ActionIcon size="sm" aria-label={`${logTitle} · ${doctor.shortName}`} onClick={onLog}>
            <IconHistory size={16} />
          </ActionIcon>
        </Tooltip>
      )}
      {doctor.hasUsers && !doctor.admin && (
        <Tooltip label={t('userManagement.notAdminHere', 'Vous n’êtes pas administrateur ici.')}>
          <IconLock size={14} />
        </Tooltip>
      )}
    </Group>
  );
}

/**
 * One person at one doctor: an empty cell, a fixed check mark or a checkbox, depending on what the
 * viewer may change.
 */
function Cell({
  view,
  person,
  doctor,
}: {
  view: PracticeUsers;
  person: PracticePerson;
  doctor: PracticeDoctor;
}) {
  const { t } = useTranslation();
  const signIn = person.signIns[doctor.code];
  const p = personDisplayName(t, person);
  const d = doctor.shortName;
  // The first sign-in at a doctor is an action of its own, because from then on that account asks
  // for a password. The choice follows doctor.hasUsers at each render, in step with the branch in
  // toggle.
  const add = useAction(doctor.hasUsers ? 'add-practice-sign-in' : 'add-first-sign-in', {
    done: t('userManagement.toastUserAddedAt', '{{p}} peut travailler pour {{d}}.', { p, d }),
  });
  const remove = useAction('remove-practice-sign-in', {
    done: t('userManagement.toastUserRemovedAt', '{{p}} ne travaille plus pour {{d}}.', { p, d }),
  });
  const label = `${p} · ${d}`;
  // Where a doctor has users, the viewer must be administrator there, and an administrator's own
  // tick stays fixed. Where there are no users yet, nobody can be administrator of that account,
  // so the flag of the whole view decides instead.
  const isOpen = doctor.hasUsers ? doctor.admin && !signIn?.isAdmin : view.isAdmin;
  if (!isOpen) {
    if (!signIn) return null;
    // True for an administrator here who is not one everywhere. With accesses at A, B and C and
    // administrator rights at A and B, the badge appears in the cells of A and B. With rights at
    // all three it is left to the name column.
    const isAdminHereOnly = signIn.isAdmin && !Object.values(person.signIns).every((each) => each?.isAdmin);
    return (
      <Group gap="xs">
        <IconCheck size={18} role="img" aria-label={label} />
        {isAdminHereOnly && <Badge>{t('userManagement.adminBadge', 'Administrateur')}</Badge>}
      </Group>
    );
  }

  const input = { uuid: person.uuid, doctor: doctor.code };
  // Asks before the first sign-in is created, since this closes an account that was open without a
  // password. The message has two forms, so that an administrator who ticks his own line is not
  // named twice.
  const protect = async () => {
    const a = personDisplayName(t, view.admin ?? person);
    const question = {
      title: t('userManagement.firstUserTitle', 'Demander un mot de passe chez {{d}} ?', { d }),
      message:
        view.admin?.uuid === person.uuid
          ? t(
              'userManagement.firstUserTextAdmin',
              '{{a}} y devient administrateur. Sans mot de passe, plus personne n’ouvrira ce compte.',
              { a },
            )
          : t(
              'userManagement.firstUserText',
              '{{a}} y devient administrateur, et {{p}} peut y travailler. Sans mot de passe, plus personne n’ouvrira ce compte.',
              { a, p },
            ),
      yes: t('userManagement.confirmPassword', 'Demander un mot de passe'),
      isHarmless: true,
    };
    if (await confirm(question)) add.mutate(input);
  };
  // Mentions open tasks only when there are some: with 3 the question says that three tasks lose
  // their responsible person, with 0 or no count it has no message.
  const takeAway = async () => {
    const count = signIn?.openTasks ?? 0;
    const question = {
      title: t('userManagement.removeAtTitle', 'Retirer l’accès de {{p}} chez {{d}} ?', { p, d }),
      message: count
        ? t('userManagement.removeAtText', 'Tâches en cours qui n’auront plus de responsable : {{count}}', {
            count,
          })
        : undefined,
      yes: t('userManagement.remove', 'Retirer'),
    };
    if (await confirm(question)) remove.mutate(input);
  };
  // Not disabled while busy, which would take the focus from a keyboard user.
  const isBusy = add.isPending || remove.isPending;
  // Clicks during a running change are dropped here, because the checkbox itself stays enabled.
  // Removing asks first, adding to a doctor with users happens at once, and the first sign-in goes
  // through protect. The tick is controlled by signIn, so it does not move until the view changes.
  const toggle = () => {
    if (isBusy) return;
    if (signIn) void takeAway();
    else if (doctor.hasUsers) add.mutate(input);
    else void protect();
  };
  return <Checkbox aria-label={label} checked={signIn !== undefined} aria-busy={isBusy} onChange={toggle} />;
}

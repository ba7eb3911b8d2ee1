/*
 * Edits one person: name and password once for all doctors, permissions per doctor. The card
 * collects only what differs from the stored person and sends it in a single 'save-practice-user'
 * call, while removing all accesses is a separate action with its own question. Joining and
 * separating replace the card with another dialog, whose choices are worked out here from the
 * accesses and the viewer's administrator rights. Rights draws the permission table and reports
 * edits upwards, so the unsaved state lives in PersonCard.
 */
import {
  Badge,
  Button,
  Checkbox,
  Group,
  Menu,
  PasswordInput,
  Stack,
  Table,
  TextInput,
  Tooltip,
} from '@mantine/core';
import { IconDots, IconLock } from '@tabler/icons-react';
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { adminDeniablePermissions, allPermissions, type Permission } from '#shared/permissions.ts';
import { useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { FormRow } from '../ui/forms/form-row.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { Dialog, DialogCloseButton } from '../ui/pages/dialog.tsx';
import { JoinPersonsModal } from './join-persons-modal.tsx';
import classes from './people-table.module.css';
import type { PracticeDoctor, PracticePerson, PracticeUsers } from './practice.ts';
import { SeparateSignInModal } from './separate-sign-in-modal.tsx';
import { isOfPassword, permissionWords, personDisplayName, tellUnlessOfPassword } from './words.ts';

interface Props {
  /**
   * The whole view, needed besides the shown doctors to find people to join with and to name each
   * doctor who is affected by a full removal.
   */
  view: PracticeUsers;
  /** Those whom the page shows. */
  doctors: readonly PracticeDoctor[];
  person: PracticePerson;
  onClose(): void;
}

/** A person's name and password, which hold everywhere, and his rights at each doctor. */
export function PersonCard({ view, doctors, person, onClose }: Props) {
  const { t } = useTranslation();
  const p = personDisplayName(t, person);
  // The shown doctors this person works for. The permission table, the password field and the
  // choices for joining and separating build on this list and not on view.doctors.
  const at = doctors.filter(({ code }) => person.signIns[code]);
  const isAdminSomewhere = at.some(({ admin }) => admin);
  const [name, setName] = useState(person.name ?? '');
  const [password, setPassword] = useState('');
  // Holds an entry only for doctors whose permissions were touched, each with the complete new
  // list of denied permissions and not just the difference.
  const [rights, setRights] = useState<Record<string, Permission[]>>({});
  const [dialog, setDialog] = useState<'join' | 'separate' | null>(null);
  // A refusal that concerns the password is shown under its field, so tellUnlessOfPassword takes
  // the place of the usual error handling. The card closes only on success and keeps the typed
  // values otherwise.
  const save = useAction('save-practice-user', {
    done: t('userManagement.toastUserSaved', 'Enregistré.'),
    onError: tellUnlessOfPassword,
    onSuccess: onClose,
  });
  const remove = useAction('remove-practice-user', {
    done: t('userManagement.toastUserRemoved', '{{p}} n’a plus d’accès.', { p }),
    onSuccess: onClose,
  });

  // A person who never had a name may stay without one, but an existing name cannot be emptied.
  const isNameMissing = person.name !== null && name.trim() === '';
  // Spreading false, an empty string or 0 adds no key, so only real changes end up in the object.
  // For a stored name "Anna", typing "Anna " counts as unchanged, while an untouched password
  // field leaves the password out of the call altogether.
  const change = {
    ...(name.trim() !== (person.name ?? '') && { name }),
    ...(password && { password }),
    ...(Object.keys(rights).length && { rights }),
  };
  const isChanged = Object.keys(change).length > 0;
  // Enter can submit the form as well as the button, so the checks are made here. With nothing
  // changed, saving just closes the card without a call.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (isNameMissing || save.isPending) return;
    if (!isChanged) return onClose();
    save.mutate({ uuid: person.uuid, ...change });
  };
  // Lists the doctors from the whole view, because the removal also covers archived doctors that
  // the page hides. If nobody else is in the view, the question warns instead that no password
  // will be left and that everything opens to whoever uses the computer.
  const removeEverywhere = async () => {
    const others = view.people.some(({ uuid }) => uuid !== person.uuid);
    const d = view.doctors.filter(({ code }) => person.signIns[code]).map(({ shortName }) => shortName);
    const question = {
      title: t('userManagement.removeAllTitle', 'Retirer tous les accès de {{p}} ?', { p }),
      message: others
        ? t('userManagement.removeAllText', '{{p}} ne pourra plus travailler pour {{d}}.', {
            p,
            d: d.join(', '),
          })
        : t(
            'userManagement.removeAllLast',
            'Plus personne n’aura de mot de passe : tout sera ouvert à qui utilise cet ordinateur.',
          ),
      yes: t('userManagement.remove', 'Retirer'),
    };
    if (await confirm(question)) remove.mutate({ uuid: person.uuid });
  };

  // Two people can be joined only if both are editable and they share none of these doctors. For a
  // person at A and B, somebody at C alone qualifies, but somebody at B and C does not. The person
  // himself drops out by the same test, since he has a sign-in at each doctor in the list.
  const candidates = person.editable
    ? view.people.filter((other) => other.editable && at.every(({ code }) => !other.signIns[code]))
    : [];
  // With a single doctor there is nothing to split off. Otherwise the viewer must be administrator
  // at the doctor and the person must not be: if the viewer runs A but not B, only A is offered.
  const separable =
    at.length > 1 ? at.filter(({ code, admin }) => admin && !person.signIns[code]?.isAdmin) : [];
  // These returns have to stay below the hooks, which React needs to run in the same order on each
  // render. The menu items appear only for non-empty lists, and both dialogs rely on that when
  // they preselect the first entry.
  if (dialog === 'join') return <JoinPersonsModal {...{ view, person, candidates, onClose }} />;
  if (dialog === 'separate') return <SeparateSignInModal {...{ person, doctors: separable, onClose }} />;
  return (
    <Dialog isChanged={isChanged} isBusy={save.isPending} onClose={onClose} size="wide" title={p}>
      <form onSubmit={submit}>
        <Stack miw="30rem">
          <FormRow>
            <TextInput
              data-autofocus
              label={t('userManagement.userName', 'Nom')}
              autoComplete="off"
              value={name}
              disabled={!person.editable}
              description={
                !person.editable &&
                t('userManagement.idLocked', 'Seul un administrateur chez tous ses médecins peut le changer.')
              }
              error={isNameMissing && t('doctorForm.surnameMissing', 'Indiquez le nom.')}
              onChange={(event) => setName(event.currentTarget.value)}
            />
            {isAdminSomewhere && (
              <PasswordInput
                label={t('userManagement.newPasswordLabel', 'Nouveau mot de passe')}
                autoComplete="new-password"
                value={password}
                disabled={!person.editable}
                description={
                  person.editable &&
                  !person.removable &&
                  t(
                    'userManagement.handOver',
                    'Pour céder cet accès à quelqu’un d’autre, mettez ici son nom et un nouveau mot de passe.',
                  )
                }
                onChange={(event) => {
                  setPassword(event.currentTarget.value);
                  // Clears the refusal of the last attempt, which would otherwise stay under the
                  // field while a new password is being typed.
                  save.reset();
                }}
                error={isOfPassword(save.error) && errorText(save.error)}
              />
            )}
          </FormRow>
          <Rights person={person} doctors={at} rights={rights} onChange={setRights} />
          <Group justify="space-between">
            <Group gap="sm">
              {person.removable && (
                <Button variant="light" color="red" loading={remove.isPending} onClick={removeEverywhere}>
                  {t('userManagement.removeEverywhere', 'Retirer tous les accès')}
                </Button>
              )}
              {(candidates.length > 0 || separable.length > 0) && (
                <Menu position="top-start">
                  <Menu.Target>
                    <Button variant="default" aria-label={t('userManagement.more', 'Autres actions')}>
                      <IconDots size={16} />
                    </Button>
                  </Menu.Target>
                  <Menu.Dropdown>
                    {candidates.length > 0 && (
                      <Menu.Item onClick={() => setDialog('join')}>
                        {t('userManagement.join', 'Réunir avec une autre personne')}
                      </Menu.Item>
                    )}
                    {separable.length > 0 && (
                      <Menu.Item onClick={() => setDialog('separate')}>
                        {t('userManagement.separate', 'Séparer un accès')}
                      </Menu.Item>
                    )}
                  </Menu.Dropdown>
                </Menu>
              )}
            </Group>
            <Group gap="sm">
              <DialogCloseButton variant="default" disabled={save.isPending}>
                {t('ui.cancel', 'Annuler')}
              </DialogCloseButton>
              {(person.editable || isAdminSomewhere) && (
                <Button type="submit" loading={save.isPending}>
                  {t('userManagement.save', 'Enregistrer')}
                </Button>
              )}
            </Group>
          </Group>
        </Stack>
      </form>
    </Dialog>
  );
}

interface RightsProps {
  person: PracticePerson;
  doctors: readonly PracticeDoctor[];
  /** What was changed, by doctor. */
  rights: Record<string, Permission[]>;
  /**
   * Receives the complete record, with the entries of the other doctors carried over.
   */
  onChange(rights: Record<string, Permission[]>): void;
}

/**
 * Draws a line for each permission and a column for each doctor. What is stored are denials, while
 * the boxes show what is allowed, so a ticked box means that the permission is absent from the
 * list.
 */
function Rights({ person, doctors, rights, onChange }: RightsProps) {
  const { t } = useTranslation();
  // An unsaved edit wins over the stored list, even when it is empty: an empty array is not null,
  // so taking back the last denial is not undone by the fallback.
  const deniedAt = (code: string) =>
    rights[code] ?? ((person.signIns[code]?.deniedPermissions ?? []) as Permission[]);
  // Starts from the current list, so several clicks add up. With x denied, clicking y gives x and
  // y, and clicking x again then leaves y. The arrays are copied and not changed in place, because
  // the first one may belong to the person in the view.
  const toggle = (code: string, key: Permission) => {
    const denied = deniedAt(code);
    const next = denied.includes(key) ? denied.filter((each) => each !== key) : [...denied, key];
    onChange({ ...rights, [code]: next });
  };
  return (
    <div className={classes.scroller}>
      <Table className={classes.table} verticalSpacing={3}>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('userManagement.rights', 'Peut')}</Table.Th>
            {doctors.map(({ code, name, shortName, admin }) => (
              <Table.Th key={code}>
                <Group gap="xs" wrap="nowrap">
                  <Tooltip label={name}>
                    <span className={classes.doctor}>{shortName}</span>
                  </Tooltip>
                  {!admin && <IconLock size={14} />}
                </Group>
                {person.signIns[code]?.isAdmin && (
                  <Badge miw="max-content">{t('userManagement.adminBadge', 'Administrateur')}</Badge>
                )}
              </Table.Th>
            ))}
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {allPermissions.map((key) => {
            const word = t(permissionWords[key].key, permissionWords[key].french);
            return (
              <Table.Tr key={key}>
                <Table.Th scope="row">{word}</Table.Th>
                {doctors.map(({ code, shortName, admin }) => {
                  // An administrator can lose only the permissions in adminDeniablePermissions.
                  // The others are shown ticked and locked, whatever the denied list contains.
                  const isFixed = person.signIns[code]?.isAdmin && !adminDeniablePermissions.includes(key);
                  return (
                    <Table.Td key={code}>
                      <Checkbox
                        aria-label={`${word} · ${shortName}`}
                        checked={isFixed || !deniedAt(code).includes(key)}
                        disabled={!admin || isFixed}
                        onChange={() => toggle(code, key)}
                      />
                    </Table.Td>
                  );
                })}
              </Table.Tr>
            );
          })}
        </Table.Tbody>
      </Table>
    </div>
  );
}

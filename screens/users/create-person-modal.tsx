/*
 * Asks for the name, password, doctors and permissions of a new person and sends them in one
 * request. The view decides which doctors can be offered and whether this is the first user, who
 * gets a warning in place of the checkboxes. The hidden fields still count: their starting values
 * are sent as they are. A refusal that concerns the password is shown at its field, and success
 * closes the dialog.
 */
import { Alert, Checkbox, PasswordInput, Stack, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { allPermissions, type Permission } from '#shared/permissions.ts';
import { useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { Form } from '../ui/forms/form.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import type { PracticeUsers } from './practice.ts';
import { isOfPassword, permissionWords, personDisplayName, tellUnlessOfPassword } from './words.ts';

/** A new person of the practice. The first one becomes administrator, at every doctor. */
export function CreatePersonModal({ view, onClose }: { view: PracticeUsers; onClose(): void }) {
  const { t } = useTranslation();
  const { firstUser } = view;
  // For the first user, all doctors but the archived ones that already have users. Later, those
  // where admin is set, and for a viewer with isAdmin also those without users. A doctor with
  // users but without admin is thus left out, even when isAdmin is true.
  const offered = view.doctors.filter(({ archived, hasUsers, admin }) =>
    firstUser ? !archived || !hasUsers : admin || (!hasUsers && view.isAdmin),
  );
  const [name, setName] = useState('');
  const [password, setPassword] = useState('');
  // An archived doctor's visits are read by who has access to him.
  const [doctors, setDoctors] = useState(() => offered.map(({ code }) => code as string));
  // Everything is granted at first. The copy gives the checkbox group a plain string array to work
  // with.
  const [granted, setGranted] = useState<string[]>([...allPermissions]);
  // The refusal of a password is kept in create.error and drawn under the password field, where
  // the user can correct it.
  const create = useAction('create-practice-user', {
    done: t('userManagement.toastUserCreated', '{{p}} peut commencer à travailler.', { p: name.trim() }),
    onError: tellUnlessOfPassword,
    onSuccess: onClose,
  });
  const submit = () => {
    // The form collects what is granted, but the request wants what is denied. Unticking one
    // permission sends just that one; for the first user, who sees no checkboxes, the list is
    // empty. The cast is needed because the checkbox group works with plain strings.
    const deniedPermissions = allPermissions.filter((key) => !granted.includes(key)) as Permission[];
    // Returns the promise, so the form gets to know when the request has ended and whether it
    // failed.
    return create.mutateAsync({ name, password, doctors, deniedPermissions });
  };
  // Ticked doctors who have no users yet. Computed on each render, so the warning below follows
  // the checkboxes: it names such a doctor when he is ticked and disappears when the last one is
  // unticked.
  const unprotected = offered.filter(({ code, hasUsers }) => !hasUsers && doctors.includes(code));
  return (
    <Dialog onClose={onClose} title={t('userManagement.createTitle', 'Ajouter une personne')}>
      <Form submit={t('userManagement.createButton', 'Ajouter')} onSubmit={submit} onCancel={onClose}>
        <TextInput
          data-autofocus
          required
          label={t('userManagement.userName', 'Nom')}
          autoComplete="off"
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
        />
        <PasswordInput
          required
          label={t('userManagement.password', 'Mot de passe')}
          description={t(
            'userManagement.passwordAlone',
            'Il suffit pour s’identifier : il doit être différent de tous les autres.',
          )}
          autoComplete="new-password"
          value={password}
          onChange={(event) => {
            setPassword(event.currentTarget.value);
            // Clears the last refusal as soon as the password changes. Otherwise the old message
            // would stay under a password that it was not about.
            create.reset();
          }}
          error={isOfPassword(create.error) && errorText(create.error)}
        />
        {firstUser ? (
          <Alert color="yellow">
            {t(
              'userManagement.firstAdminWarn',
              'Dès maintenant, Vuzo demandera un mot de passe à chacun. Cette personne pourra tout faire et ajouter les autres.',
            )}
          </Alert>
        ) : (
          <>
            <Checkbox.Group
              required
              label={t('userManagement.doctors', 'Travaille pour')}
              description={t(
                'userManagement.sharedFixedData',
                'Les données fixes d’un patient se lisent chez tous ses médecins du cabinet, même sans cet accès.',
              )}
              value={doctors}
              onChange={setDoctors}
            >
              <Stack gap="xs" mt="xs">
                {offered.map(({ code, name: doctor, archived }) => (
                  <Checkbox
                    key={code}
                    value={code}
                    label={[doctor, archived && t('multiDb.archived', 'Archivé')].filter(Boolean).join(' · ')}
                  />
                ))}
              </Stack>
            </Checkbox.Group>
            {unprotected.length > 0 && (
              <Alert color="yellow">
                {t(
                  'userManagement.firstUserWarn',
                  'Pour {{d}}, un mot de passe sera demandé dès maintenant, et {{a}} en devient administrateur.',
                  {
                    d: unprotected.map(({ shortName }) => shortName).join(', '),
                    a: view.admin && personDisplayName(t, view.admin),
                  },
                )}
              </Alert>
            )}
            <Checkbox.Group label={t('userManagement.rights', 'Peut')} value={granted} onChange={setGranted}>
              <Stack gap="xs" mt="xs">
                {allPermissions.map((key) => (
                  <Checkbox
                    key={key}
                    value={key}
                    label={t(permissionWords[key].key, permissionWords[key].french)}
                  />
                ))}
              </Stack>
            </Checkbox.Group>
          </>
        )}
      </Form>
    </Dialog>
  );
}

/*
 * Shows the sign-in data of the demo practice and offers to delete the practice. Deletion runs in
 * a fixed order: the user confirms, the server operation removes the doctors and answers with
 * their codes, the browser storage is cleared of these codes, and the app goes to its leave route.
 * Outside a demo installation the page redirects to the start.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Navigate, useNavigate } from 'react-router';
import { useAction, useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Failed, Loading } from '../ui/pages/states.tsx';
import { DemoPasswords } from './demo-passwords.tsx';

/** The demo's users and passwords, and the button that removes it. */
export function DemoPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { isDemo } = useInstallation();
  const passwords = useAnswer('get-demo-people', {});
  const remove = useAction('remove-demo-doctors', {
    onSuccess: (doctors) => {
      // Needs the codes from the answer, and runs before the navigation so that the entries are
      // gone when the next page opens.
      forgetInBrowser(doctors);
      void navigate('/leave', { replace: true });
    },
  });
  const askAndRemove = async () => {
    const question = {
      title: t('multiDb.removeDemoDoctorsTitle', 'Supprimer le cabinet de démonstration ?'),
      message: t(
        'multiDb.removeDemoDoctorsMessage',
        'Ses médecins, ses patients et ses factures disparaissent, avec tout ce que vous y avez essayé.',
      ),
      yes: t('demo.remove', 'Supprimer'),
    };
    // Declining the question leaves everything as it is.
    if (await confirm(question)) remove.mutate({});
  };
  // Stands after all hooks, since React needs them called in the same order on each render.
  if (!isDemo) return <Navigate to="/" replace />;
  // Afterwards either the error with its retry or the passwords appear. The removal button shows
  // in both cases, so failing passwords don't block it.
  if (passwords.isPending) return <Loading />;
  return (
    <SettingsPage>
      {passwords.error && <Failed error={passwords.error} retry={passwords.refetch} />}
      {passwords.data && (
        <Section title={t('demo.signIn', 'Mots de passe')}>
          <DemoPasswords people={passwords.data} />
        </Section>
      )}
      <Section title={t('demo.end', 'Travailler avec de vrais patients')}>
        <Text c="dimmed">
          {t(
            'demo.endHint',
            'Supprimez la démonstration quand vous voulez. Vos vrais patients n’y sont pas mêlés.',
          )}
        </Text>
        <Group>
          <Button variant="default" loading={remove.isPending} onClick={askAndRemove}>
            {t('demo.removeAll', 'Supprimer la démonstration')}
          </Button>
        </Group>
      </Section>
    </SettingsPage>
  );
}

/** Browser storage keys for a doctor contain the provider code. */
function forgetInBrowser(doctors: readonly string[]): void {
  // Object.keys returns a finished array, so removing entries inside the loop skips none.
  for (const key of Object.keys(localStorage)) {
    if (doctors.some((doctor) => key.includes(doctor))) localStorage.removeItem(key);
  }
}

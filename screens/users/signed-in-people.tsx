/*
 * Draws a menu button for each person in the answer to 'get-signed-in-people' and signs that
 * person out from it. Leaving passes through gates in a fixed order: the page, the account, then
 * saving. Any of them can end it before something is cleared. A successful sign-out reloads the
 * page, so no state has to be reset by hand.
 */
import { Button, Menu, Text } from '@mantine/core';
import { IconLogout, IconUser } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError } from '../data/notifications.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { mayLeaveAccount, prepareSignOut } from '../shell/leave.ts';
import { mayLeavePage } from '../ui/pages/leave-page.ts';
import { saveAll } from '../ui/pages/save-before-close.ts';
import { askToGiveUp } from '../ui/pages/unsaved.ts';
import { personDisplayName } from './words.ts';

/** Who is signed in on this computer, each with a way out. */
export function SignedInPeopleMenu() {
  const { t } = useTranslation();
  const { data: people = [] } = useAnswer('get-signed-in-people', {});
  // Nothing of what the page holds may be left for the next person.
  const signOut = useAction('sign-out', { onSuccess: () => location.reload() });
  const [leaving, setLeaving] = useState('');
  const isSomebodyHere = people.some(({ isHere }) => isHere);
  // A falsy clean-up means that leaving the account was refused. For another person the clean-up
  // is an empty function, so that test lets him through.
  const leave = async ({ key, isHere }: (typeof people)[number]) => {
    if (!(await mayLeavePage())) return;
    const clearUp = isHere ? await mayLeaveAccount() : () => {};
    if (!clearUp) return;
    // Afterwards, nobody would have the right to it.
    const isSaved = await saveAll().then(() => true, notifyError);
    if (!isSaved && !(await askToGiveUp())) return;
    await clearUp();
    // Set only after the questions, so that a button doesn't stay loading when somebody changes
    // his mind.
    setLeaving(key);
    // With A here and B only remembered, signing out B skips this step and signing out A takes it.
    // With nobody here, B takes it too.
    if (isHere || !isSomebodyHere) await prepareSignOut();
    signOut.mutate({ key }, { onError: () => setLeaving('') });
  };
  return people.map((person) => {
    const name = personDisplayName(t, person);
    const isOther = isSomebodyHere && !person.isHere;
    return (
      <Menu key={person.key} position="bottom-end">
        <Menu.Target>
          <Button
            variant="subtle"
            color="gray"
            leftSection={<IconUser size={16} />}
            loading={leaving === person.key}
            maw="16rem"
            fw={isOther ? 400 : undefined}
            c={isOther ? 'dimmed' : undefined}
          >
            <Text span inherit truncate>
              {person.isHere ? t('multiDb.signedInAs', 'Session : {{name}}', { name }) : name}
            </Text>
          </Button>
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Label>
            {person.isHere
              ? t('multiDb.worksHere', 'Travaille dans cette fenêtre')
              : t('multiDb.rememberedHere', 'Mot de passe retenu sur cet ordinateur')}
          </Menu.Label>
          <Menu.Item leftSection={<IconLogout size={16} />} onClick={() => leave(person)}>
            {t('multiDb.signOut', 'Se déconnecter')}
          </Menu.Item>
        </Menu.Dropdown>
      </Menu>
    );
  });
}

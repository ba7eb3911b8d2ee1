import { Avatar, Button, Menu } from '@mantine/core';
import { IconLogout } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../ui/data.ts';
import { personDisplayName } from './words.ts';

/** Who is signed in on this computer, each with a way out. */
export function SignedInPeopleMenu() {
  const { t } = useTranslation();
  const { data: people = [] } = useAnswer('get-signed-in-people', {});
  const signOut = useAction('sign-out');
  return people.map((person) => {
    const name = personDisplayName(t, person);
    return (
      <Menu key={person.key} position="bottom-end">
        <Menu.Target>
          <Button
            variant="subtle"
            color="gray"
            leftSection={<Avatar name={name} size={24} color="petrol" alt="" />}
            maw="12rem"
          >
            {name}
          </Button>
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Item
            leftSection={<IconLogout size={16} />}
            onClick={() => signOut.mutate({ key: person.key })}
          >
            {t('multiDb.signOut', 'Se déconnecter')}
          </Menu.Item>
        </Menu.Dropdown>
      </Menu>
    );
  });
}

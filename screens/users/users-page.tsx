/*
 * Shows the people of the practice in one of three ways, chosen from a single answer: a request to
 * identify oneself, an invitation to add the first person, or the table. The same answer feeds the
 * dialog for a new person, which therefore can't open before the data is there.
 */
import { Button } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../data/bridge.ts';
import { useAnswer } from '../data/operations.ts';
import { ListPage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { CreatePersonModal } from './create-person-modal.tsx';
import { PasswordPrompt } from './password-prompt.tsx';
import { PeopleTable } from './people-table.tsx';
import type { PracticeUsers } from './practice.ts';

/** Who works in the practice, for which doctors, and what each may do. */
export function PracticeUsersPage() {
  const { t } = useTranslation();
  const users = useAnswer('get-practice-users', {});
  // One state for both dialogs, so that at most one is open.
  const [dialog, setDialog] = useState<'create' | 'password' | null>(null);
  // This refusal is met with a question instead of an error. Other errors go on to Answered.
  const isUnknown = users.error instanceof Refusal && users.error.code === 'unknown_person';
  const create = (
    <Button onClick={() => setDialog('create')}>
      {t('userManagement.createTitle', 'Ajouter une personne')}
    </Button>
  );
  // The main action needs an administrator and at least one person. With an empty list, NobodyYet
  // carries the same button, which would otherwise stand there twice.
  return (
    <ListPage mainAction={!isUnknown && users.data?.people.length && users.data.isAdmin ? create : undefined}>
      {isUnknown ? (
        <Empty
          action={
            <Button onClick={() => setDialog('password')}>
              {t('multiDb.enterPassword', 'S’identifier')}
            </Button>
          }
        >
          {t('userManagement.whoAreYou', 'Identifiez-vous pour voir qui travaille ici.')}
        </Empty>
      ) : (
        <Answered by={users}>
          {(view) => (isEmpty(view) ? <NobodyYet action={create} /> : <PeopleTable view={view} />)}
        </Answered>
      )}
      {dialog === 'create' && users.data && (
        <CreatePersonModal view={users.data} onClose={() => setDialog(null)} />
      )}
      {dialog === 'password' && (
        <PasswordPrompt onClose={() => setDialog(null)} onOpen={() => setDialog(null)} />
      )}
    </ListPage>
  );
}

/** The way to the first password; until then, whoever sits down here sees everything. */
function NobodyYet({ action }: { action: ReactNode }) {
  const { t } = useTranslation();
  return (
    <Empty action={action}>
      {t(
        'userManagement.nobodyYet',
        'Personne n’a encore de mot de passe : qui ouvre Vuzo voit tout. Commencez par vous-même, vous serez administrateur.',
      )}
    </Empty>
  );
}

/**
 * Both conditions count: an empty list without firstUser still goes to the table.
 */
const isEmpty = ({ firstUser, people }: PracticeUsers) => firstUser && people.length === 0;

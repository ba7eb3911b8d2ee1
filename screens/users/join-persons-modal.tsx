/*
 * Lets the user pick a second person and decide whose password survives, then sends both choices
 * to 'join-practice-users'. The selected candidate feeds both the list and the two password
 * options, so changing it also resets the password choice. A successful join calls onClose, which
 * the person card passes on from its own caller, so the card does not come back.
 */
import { Radio, Select, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { Form } from '../ui/forms/form.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import type { PracticePerson, PracticeUsers } from './practice.ts';
import { personDisplayName } from './words.ts';

interface Props {
  view: PracticeUsers;
  person: PracticePerson;
  candidates: readonly PracticePerson[];
  onClose(): void;
}

/** For somebody who was entered twice, once for each of two doctors. */
export function JoinPersonsModal({ view, person, candidates, onClose }: Props) {
  const { t } = useTranslation();
  // Needs at least one candidate. The person card offers this dialog only when its candidate list
  // is not empty.
  const [other, setOther] = useState(candidates[0]!.uuid);
  const [passwordOf, setPasswordOf] = useState(person.uuid);
  const p = personDisplayName(t, person);
  const join = useAction('join-practice-users', {
    done: t('userManagement.toastUserSaved', 'Enregistré.'),
    onSuccess: onClose,
  });
  // Names the doctors a person signs in for, because two entries for the same human may carry the
  // same name. Somebody with access at two doctors reads as "name · first, second".
  const labelOf = (each: PracticePerson) => {
    const doctors = view.doctors.filter(({ code }) => each.signIns[code]).map(({ shortName }) => shortName);
    return `${personDisplayName(t, each)} · ${doctors.join(', ')}`;
  };
  // The password choice goes back to the first person on each change. Otherwise, after picking B's
  // password and then switching from B to C, B's uuid would still be sent although B is no longer
  // one of the options.
  const choose = (uuid: string | null) => {
    setOther(uuid ?? other);
    setPasswordOf(person.uuid);
  };
  const both = [person, candidates.find(({ uuid }) => uuid === other)!];
  return (
    <Dialog
      onClose={onClose}
      title={t('userManagement.joinTitle', 'Réunir {{p}} avec une autre personne', { p })}
    >
      <Form
        submit={t('userManagement.joinButton', 'Réunir')}
        onSubmit={() => join.mutateAsync({ uuid: person.uuid, otherUuid: other, passwordOf })}
        onCancel={onClose}
      >
        <Text>
          {t(
            'userManagement.joinHint',
            'Pour quelqu’un qui a été ajouté deux fois : il n’aura plus qu’un nom et un mot de passe.',
          )}
        </Text>
        <Select
          data-autofocus
          label={t('userManagement.person', 'Personne')}
          data={candidates.map((each) => ({ value: each.uuid, label: labelOf(each) }))}
          value={other}
          allowDeselect={false}
          onChange={choose}
        />
        <Radio.Group
          label={t('userManagement.joinPassword', 'Quel mot de passe reste ?')}
          value={passwordOf}
          onChange={setPasswordOf}
        >
          <Stack gap="xs" mt="xs">
            {both.map((each) => (
              <Radio
                key={each.uuid}
                value={each.uuid}
                label={t('userManagement.passwordOf', 'Celui de {{p}}', { p: labelOf(each) })}
              />
            ))}
          </Stack>
        </Radio.Group>
      </Form>
    </Dialog>
  );
}

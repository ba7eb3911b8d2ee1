/*
 * Shows which practice's agenda is displayed and lets users with the settings permission pick
 * another. The button opens a dialog with the available practices, and a click on one saves the
 * choice and closes the dialog. Others see the current practice on a disabled button.
 */
import { Button, Stack, Text, UnstyledButton } from '@mantine/core';
import { IconBuildingHospital } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { usePracticePersons } from '../practice-persons.ts';
import classes from './page.module.css';

/** Chooses whose persons the agenda of a whole practice lists, if its doctors work in several. */
export function PracticeChoice() {
  const { t } = useTranslation();
  const { data } = usePracticePersons();
  const [isOpen, setOpen] = useState(false);
  const mayChoose = usePermission('settings.access');
  // Draws nothing until the answer is there, nor where there is no choice. Without the permission
  // the button is only worth showing if it can name a practice.
  if (!data?.canChoosePractice || (!mayChoose && !data.practice)) return null;
  const { practice } = data;
  // A chosen practice without a name is shown by its id, for example "#12".
  return (
    <>
      <Button
        variant="default"
        justify="start"
        flex="none"
        leftSection={<IconBuildingHospital size={16} />}
        disabled={!mayChoose}
        data-practice-choice={practice?.practiceId ?? ''}
        title={t('calendar.practice.current', 'Cabinet affiché')}
        onClick={() => setOpen(true)}
      >
        {practice
          ? (practice.practiceName ?? `#${practice.practiceId}`)
          : t('calendar.practice.select', 'Choisir un cabinet')}
      </Button>
      {isOpen && <PracticeDialog chosenId={practice?.practiceId} onClose={() => setOpen(false)} />}
    </>
  );
}

function PracticeDialog({ chosenId, onClose }: { chosenId: number | undefined; onClose(): void }) {
  const { t } = useTranslation();
  // The dialog is mounted only while open, so the list isn't asked for before someone opens it.
  const practices = useAnswer('agenda-own-practices', {});
  // Closes on success only: after a failure the dialog stays and another attempt is possible.
  const choose = useAction('set-practice', { onSuccess: onClose });
  // All entries are disabled while a choice is being saved, so a second click can't send a
  // competing one. The line with the place appears only if both city and country are known.
  return (
    <Dialog title={t('calendar.practice.select', 'Choisir un cabinet')} onClose={onClose}>
      <Answered by={practices} empty={<Empty>{t('calendar.practice.none', 'Aucun cabinet trouvé')}</Empty>}>
        {(found) => (
          <Stack gap="xs">
            {found.map(({ id, practiceName, city, country }) => (
              <UnstyledButton
                key={id}
                className={classes.practice}
                aria-pressed={id === chosenId}
                disabled={choose.isPending}
                onClick={() => choose.mutate({ practiceId: id, practiceName })}
              >
                <Text fw={600}>{practiceName}</Text>
                {city && country && <Text c="dimmed">{joined(', ', city, country)}</Text>}
              </UnstyledButton>
            ))}
          </Stack>
        )}
      </Answered>
    </Dialog>
  );
}

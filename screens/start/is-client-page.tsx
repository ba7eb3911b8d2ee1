/*
 * Asks where the practice's data are kept. Both cards send the same action and differ only in the
 * flag, and the link at the end takes back the choice of language.
 */
import { Anchor, Stack, Title } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { ChoiceCard, ChoiceCards } from './choice-card.tsx';

export function IsClientPage() {
  const { t } = useTranslation();
  // Nothing here navigates after the choice: FirstSteps picks the next step from the installation.
  const chooseRole = useAction('choose-role');
  // For the same reason the way back is an action: the language itself has to be removed, as a
  // change of path alone would leave it chosen.
  const forgetLanguage = useAction('delete-lang');
  return (
    <Stack gap="lg">
      <Title order={1}>{t('isClientPage.prompt', 'Où se trouvent les données du cabinet ?')}</Title>
      <ChoiceCards>
        <ChoiceCard
          title={t('isClientPage.noLabel', 'Sur cet ordinateur')}
          hint={t('isClientPage.noHint', 'Il garde les données, et les autres postes peuvent s’y connecter.')}
          autoFocus
          onClick={() => chooseRole.mutate({ isClient: false })}
        />
        <ChoiceCard
          title={t('isClientPage.yesLabel', 'Sur un autre ordinateur du cabinet')}
          hint={t('isClientPage.yesHint', 'Vuzo y est déjà installé et tourne en ce moment.')}
          onClick={() => chooseRole.mutate({ isClient: true })}
        />
      </ChoiceCards>
      <Anchor component="button" type="button" ta="start" onClick={() => forgetLanguage.mutate({})}>
        {t('isClientPage.back', 'Retour')}
      </Anchor>
    </Stack>
  );
}

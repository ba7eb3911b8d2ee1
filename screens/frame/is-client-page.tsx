/*
 * Asks whether the practice's data lie on this computer or on another one, and stores the answer
 * as the role. It doesn't navigate: startState works out the step to show from the installation.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../ui/data.ts';
import { ChoicePage } from './choice-page.tsx';

export function IsClientPage() {
  const { t } = useTranslation();
  // Starts with an answer, so Enter alone makes this the computer that keeps the data.
  const [chosen, choose] = useState<'no' | 'yes'>('no');
  const chooseRole = useAction('choose-role');
  const forgetLanguage = useAction('delete-lang');
  // Going back deletes the stored language rather than changing the address.
  return (
    <ChoicePage
      question={t('isClientPage.prompt', 'Où se trouvent les données du cabinet ?')}
      options={[
        {
          value: 'no',
          label: t('isClientPage.noLabel', 'Sur cet ordinateur'),
          hint: t('isClientPage.noHint', 'Il garde les données, et les autres postes peuvent s’y connecter.'),
        },
        {
          value: 'yes',
          label: t('isClientPage.yesLabel', 'Sur un autre ordinateur du cabinet'),
          hint: t('isClientPage.yesHint', 'Vuzo y est déjà installé et tourne en ce moment.'),
        },
      ]}
      chosen={chosen}
      onChoose={choose}
      next={t('isClientPage.next', 'Suivant')}
      onNext={() => chooseRole.mutate({ isClient: chosen === 'yes' })}
      waiting={chooseRole.isPending}
      aside={{ label: t('isClientPage.back', 'Retour'), onClick: () => forgetLanguage.mutate({}) }}
    />
  );
}

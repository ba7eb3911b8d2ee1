/*
 * Shows the user agreement or its addendum over the application while one is pending and due. The
 * query supplies the document, a decision taken on its first appearance fixes whether it is due,
 * and session storage remembers what was put away. Postponing, choosing later and signing all end
 * by hiding the document under the same key.
 */
import { useSessionStorage } from '@mantine/hooks';
import { lazy, Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isAddendum } from '#shared/agreements/agreements.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { useHelpAutoOpenBlock } from '../help/auto-open.ts';
import { useInstallation, usePermission } from '../shell/context.ts';
import { holdsData, openDoctorOf } from '../shell/page.ts';
import { isPostponed } from './postponement.ts';

const SigningDialog = lazy(async () => ({
  default: (await import('./signing-dialog.tsx')).AgreementSigningDialog,
}));
const MOST_POSTPONEMENTS = 3;

/** Asks for the edition's user agreement, or its addendum, while one is pending. */
export function PendingAgreementDialog() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const { doctor, isFull } = installation;
  const maySign = usePermission('settings.access');
  // Not asked for users who may not sign, without a doctor, or for a demo doctor.
  const { data: agreement, isLoading } = useAnswer(
    'get-pending-agreement',
    { type: isFull ? 'full' : 'zuv' },
    { enabled: maySign && doctor !== null && !openDoctorOf(installation)?.isDemo },
  );
  // Reads the storage during the first render rather than in an effect, so a document already put
  // away doesn't flash up.
  const [hidden, setHidden] = useSessionStorage<string[]>({
    key: 'agreements-for-later',
    defaultValue: [],
    getInitialValueInEffect: false,
  });
  const postpone = useAction('postpone-agreement', {
    done: t(
      'agreements.postponed',
      'L’accord sera reproposé ultérieurement. Attention au nombre de reports restants.',
    ),
  });
  // Includes the doctor, so hiding a document for one doctor leaves it visible for another.
  const key = `${doctor}/${agreement?.id}`;
  // Decided once per document: neither the clock nor another workstation opens or closes it in the middle of work.
  const [decision, decide] = useState({ key: '', isDue: false });
  // Setting state while rendering is sound here because the key check ends it: React renders again
  // at once, and the keys then match.
  if (agreement && decision.key !== key) decide({ key, isDue: !isPostponed(agreement) });
  const isDue = decision.key === key && decision.isDue;
  const isShown = agreement && isDue && !hidden.includes(key);
  // Also holds while loading, so that help doesn't open just before the agreement appears.
  useHelpAutoOpenBlock(isLoading || Boolean(isShown));
  if (!isShown) return null;

  const { id, type, postponed, hasPriorAcceptance } = agreement;
  const hide = () => setHidden([...hidden, key]);
  const left = MOST_POSTPONEMENTS - postponed;
  // With two postponements used, one is left, and with three the button is gone. Even with some
  // left, a first acceptance on an installation that holds the data can't be postponed, unless it
  // is a novation addendum.
  const canPostpone =
    left > 0 && (type.startsWith('addendum-novation') || hasPriorAcceptance || !holdsData(installation));
  const addendumTitle =
    type === 'addendum-novation'
      ? t('agreements.novationTitle', 'Avenant – substitution de partie contractante')
      : t('agreements.addendumTitle', 'Avenant à l’accord utilisateur');
  const postponement = {
    label: t('agreements.tomorrow', 'Remettre à demain ({{left}} restants)', { left }),
    // Hides the document at once, without waiting for the postponement to be recorded.
    onClick() {
      postpone.mutate({ type, documentId: id });
      hide();
    },
  };
  return (
    <Suspense>
      <SigningDialog
        key={key}
        agreement={agreement}
        title={isAddendum(type) ? addendumTitle : t('agreements.title', 'Accord utilisateur')}
        secondary={canPostpone ? postponement : undefined}
        onLater={hide}
        onAccepted={hide}
      />
    </Suspense>
  );
}

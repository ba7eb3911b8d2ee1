/*
 * Keeps one notice on the screen in step with the start failures that the server reports. It draws
 * nothing itself: an effect hides and shows the notice whenever the list or the language changes,
 * and messageOf picks the sentence.
 */
import { notifications } from '@mantine/notifications';
import type { TFunction } from 'i18next';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAnswer } from '../ui/data.ts';

/**
 * One fixed id, so that hide finds the notice that show made.
 */
const ID = 'server-start-failed';

/** Stands at the top until the practice server runs, or until somebody closes it; each new failure shows again. */
export function ServerStartFailureNotice() {
  const { t } = useTranslation();
  const { data: failures } = useAnswer('get-server-start-failures', {});
  useEffect(() => {
    // The old notice goes first. With an empty list it stays away, otherwise the new one takes its
    // id.
    notifications.hide(ID);
    if (!failures?.length) return;
    notifications.show({
      id: ID,
      color: 'red',
      position: 'top-center',
      autoClose: false,
      title: t('serverStartFailure.title', 'Le serveur n’a pas démarré'),
      message: messageOf(failures, t),
    });
  }, [failures, t]);
  return null;
}

function messageOf(failures: AnswerOf<'get-server-start-failures'>, t: TFunction): string {
  // An unreadable ports file goes before all other failures, and only the first is named.
  const unreadable = failures.find(({ reason }) => reason === 'portsFile');
  if (unreadable) {
    return t(
      'serverStartFailure.portsFile',
      'Le fichier des ports des médecins est illisible : {{path}}. Il a été laissé tel quel. Réparez-le ou restaurez-le, puis redémarrez Vuzo.',
      { path: unreadable.path },
    );
  }
  // Failures without a name drop out: "A", none, "B" gives "A, B".
  const doctors = failures.flatMap(({ doctorName }) => doctorName || []).join(', ');
  if (doctors) {
    return t(
      'serverStartFailure.doctors',
      'Les autres postes du cabinet n’ont pas accès aux données de {{doctors}}. Redémarrez cet ordinateur.',
      { doctors },
    );
  }
  return t(
    'serverStartFailure.practice',
    'Les autres postes du cabinet ne peuvent pas se connecter à cet ordinateur. Redémarrez-le.',
  );
}

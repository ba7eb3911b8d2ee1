/*
 * Turns the list of failed server starts into one lasting notification and draws nothing itself.
 * An effect follows the answer, and `messagesOf` chooses the texts: an unreadable ports file
 * outweighs everything else, otherwise each data failure gets its own line and the remaining ones
 * share a single request to restart.
 */
import { notifications } from '@mantine/notifications';
import type { TFunction } from 'i18next';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAnswer } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';

const ID = 'server-start-failed';

/** Stands at the top until the practice server runs, or until somebody closes it; each new failure shows again. */
export function ServerStartFailureNotice() {
  const { t } = useTranslation();
  const { data: failures } = useAnswer('get-server-start-failures', {});
  useEffect(() => {
    // Hidden first for two reasons: an empty list must leave nothing standing, and Mantine ignores
    // a second `show` under an ID that is still displayed.
    notifications.hide(ID);
    if (!failures?.length) return;
    notifications.show({
      id: ID,
      color: 'red',
      position: 'top-center',
      autoClose: false,
      title: failures.every(isOfData)
        ? t('serverStartFailure.dataTitle', 'Des données ne s’ouvrent pas')
        : t('serverStartFailure.title', 'Le serveur n’a pas démarré'),
      message: messagesOf(failures, t).map((message) => <div key={message}>{message}</div>),
    });
  }, [failures, t]);
  return null;
}

type Failure = AnswerOf<'get-server-start-failures'>[number];

/** The server runs, but not with this doctor's data: no restart helps there. */
const isOfData = ({ reason }: Failure): boolean => refusalText(reason) !== undefined;

function messagesOf(failures: readonly Failure[], t: TFunction): string[] {
  // One such failure is enough to drop all other messages, since this one already says what to do
  // before restarting.
  const unreadable = failures.find(({ reason }) => reason === 'portsFile');
  if (unreadable) {
    const message = t(
      'serverStartFailure.portsFile',
      'Le fichier des ports des médecins est illisible : {{path}}. Il a été laissé tel quel. Réparez-le ou restaurez-le, puis redémarrez Vuzo.',
      { path: unreadable.path },
    );
    return [message];
  }
  const ofData = failures.filter(isOfData).map(({ doctorName: doctor, reason, detail }) =>
    t('serverStartFailure.data', '{{doctor}} : {{trouble}}', {
      doctor,
      trouble: refusalText(reason, detail),
    }),
  );
  // However many there are, they make one message at the end. Two data failures and three others
  // give three lines.
  const others = failures.filter((failure) => !isOfData(failure));
  return others.length ? [...ofData, restartMessage(others, t)] : ofData;
}

function restartMessage(failures: readonly Failure[], t: TFunction): string {
  // Drops missing and empty names, which the empty array makes vanish in `flatMap`. If no name is
  // left, the text below speaks of the whole practice.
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

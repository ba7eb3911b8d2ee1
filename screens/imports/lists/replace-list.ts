import i18next from 'i18next';
import { Refusal } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { errorText } from '../../data/refusals.ts';
import { confirm } from '../../ui/pages/confirm.tsx';

/** After a refusal to load a list because another one is under review: asks, and loads it in that one's place. */
export async function askToReplace(error: Error, load: (replaces: string) => void): Promise<void> {
  if (!(error instanceof Refusal && error.code === 'import_list_reviewed')) return notifyError(error);
  const isReplaced = await confirm({
    title: i18next.t('personLists.replaceTitle', 'Remplacer la liste en cours de vérification ?'),
    message: errorText(error),
    yes: i18next.t('personLists.replace', 'Remplacer la liste'),
  });
  if (isReplaced) load(String(error.detail.id));
}

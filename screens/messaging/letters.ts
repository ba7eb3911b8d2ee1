/*
 * Tells other screens whether messaging can be used, and gives them a function that sends a letter
 * through it.
 */
import { useTranslation } from 'react-i18next';
import { useAnswer, useRequest } from '../data/operations.ts';
import type { EnclosedPage, SentLetter } from '../letters/extension-points.ts';

export const useIsRegistered = (): boolean => {
  const { data } = useAnswer('get-messaging-state', {});
  // An answer that hasn't arrived counts as not registered.
  return Boolean(data?.isSetUp && data.isRegistered);
};

/** Sends a letter to colleagues. Whoever hasn't registered gets his invitation on paper. */
export function useSendLetters() {
  const { t } = useTranslation();
  const request = useRequest();
  const website = useAnswer('get-messaging-state', {}).data?.website ?? '';
  return async (letter: SentLetter): Promise<EnclosedPage[]> => {
    // Imported at the first sending, so the code that builds invitations isn't loaded with this
    // hook.
    const { sendLetters } = await import('./send-letters.ts');
    return sendLetters(letter, { t, request, website });
  };
}

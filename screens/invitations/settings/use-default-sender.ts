import { defaultSmsSender } from '#shared/invitations/sms-provider.ts';
import { useAnswer } from '../../data/operations.ts';

/** The SMS sender of the window's doctor while none is stored. */
export const useDefaultSender = (): string =>
  defaultSmsSender(useAnswer('get-invite-sender', {}).data?.profile ?? {});

/*
 * Stores the SMS sender from the composer's draft with the doctor's account before a wave uses it.
 * `save` lets one `store` run at a time. The result flows back twice, to the doctor through
 * `onDoctor` and to the draft through `change`, so both hold the stored form.
 */
import { useRef, useState } from 'react';
import type { InviteComposerDraft, InviteSenderDoctor } from '#shared/invitations/composer.ts';
import { defaultSmsSender } from '#shared/invitations/sms-provider.ts';
import { notifyError } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';

interface Props {
  isPractice: boolean;
  draft: InviteComposerDraft;
  change(changes: Partial<InviteComposerDraft>): void;
  account: InviteSenderDoctor | undefined;
  onDoctor(doctor: InviteSenderDoctor): void;
}

/** The sender is stored with a doctor's SMS account. A practice sends its own with each wave. */
export function useSmsSender({ isPractice, draft, change, account, onDoctor }: Props) {
  const [isSaving, setSaving] = useState(false);
  // A ref, because a second call in the same render must already see the running save.
  const running = useRef<Promise<boolean> | null>(null);

  async function store(doctor: InviteSenderDoctor): Promise<boolean> {
    // What the draft returns to if saving fails.
    const usual = doctor.sender || defaultSmsSender(doctor.profile);
    const smsSender = draft.smsSender || defaultSmsSender(doctor.profile);
    change({ smsSender });
    // An unchanged sender needs no request. Without a typed, stored or default sender the answer
    // is false.
    if (!smsSender || smsSender === doctor.sender) return Boolean(smsSender);
    setSaving(true);
    try {
      const saved = await makeRequest(
        'save-notification-settings',
        { twilio_sms_sender: smsSender },
        doctor.code,
      );
      // Spaces are dropped from the answer, so "AB 12" becomes "AB12" in both places.
      const sender = saved.twilio_sms_sender?.replace(/\s/g, '');
      if (!sender) throw new Error('Missing SMS sender');
      onDoctor({ ...doctor, sender });
      change({ smsSender: sender });
      return true;
    } catch (error) {
      notifyError(error);
      change({ smsSender: usual });
      return false;
    } finally {
      setSaving(false);
    }
  }

  /** Returns whether the stored sender is the one that was typed. A second call shares the first one's outcome. */
  const save = async (): Promise<boolean> => {
    // There is nothing to store here, so the caller may go on.
    if (isPractice || !account) return true;
    running.current ??= store(account).finally(() => {
      running.current = null;
    });
    return running.current;
  };
  return { isSaving, save };
}

/*
 * Shows an entry with the patient's name as its title while the answer says that a call is open,
 * and on a click asks for the call's window to be focused.
 */
import { Indicator, UnstyledButton } from '@mantine/core';
import { IconVideo } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../data/operations.ts';
import classes from '../shell/rail.module.css';

/** On the rail while a video consultation is open: leads back to its window. */
export function CallNotice() {
  const { t } = useTranslation();
  const { data: call } = useAnswer('get-video-call-state', {});
  const focus = useAction('focus-video-call');
  // Covers both an answer that hasn't come yet and a call that isn't open.
  if (!call?.open) return null;
  return (
    <UnstyledButton className={classes.entry} title={call.patientName} onClick={() => focus.mutate({})}>
      <Indicator color="green" processing size={10} offset={2}>
        <IconVideo size={22} stroke={1.6} />
      </Indicator>
      <span>{t('videoCall.running', 'Appel vidéo')}</span>
    </UnstyledButton>
  );
}

/*
 * Shows the state of a fee note as a coloured label. A fixed table gives the colour and the text
 * for each state, and the text is translated when the badge renders.
 */
import { Badge } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { MemoStatus } from '#shared/healthnet/memo-state.ts';
import { type Text, text } from '../../data/text.ts';

/**
 * The Record type demands an entry for each status, so a new one doesn't compile until it is
 * added. Labels stay untranslated here because `t` comes from a hook, which can't run at module
 * level.
 */
const states: Record<MemoStatus, [color: string, label: Text]> = {
  ready: ['gray', text('healthNet.memoState.ready', 'À envoyer')],
  queued: ['gray', text('healthNet.memoState.queued', 'En attente d’envoi')],
  sent: ['blue', text('healthNet.memoState.sent', 'Envoyé à la CNS')],
  contested: ['yellow', text('healthNet.memoState.contested', 'Contesté')],
  accepted: ['green', text('healthNet.memoState.accepted', 'Payé par la CNS')],
  rebilled: ['gray', text('healthNet.memoState.rebilled', 'Facturé à nouveau')],
  billedPatient: ['gray', text('healthNet.memoState.billedPatient', 'Facturé au patient')],
  classed: ['gray', text('healthNet.memoState.classed', 'Classé')],
  deleted: ['gray', text('healthNet.memoState.deleted', 'Supprimé')],
  unpaid: ['yellow', text('healthNet.memoState.unpaid', 'À payer')],
  paid: ['green', text('healthNet.memoState.paid', 'Payé')],
};

export function MemoBadge({ state }: { state: MemoStatus }) {
  const { t } = useTranslation();
  // For "paid" this gives green and the French "Payé", which is passed to `t` along with its key.
  const [color, { key, french }] = states[state];
  return (
    <Badge variant="light" color={color}>
      {t(key, french)}
    </Badge>
  );
}

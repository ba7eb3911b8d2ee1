/*
 * Warns that the code for a sign-in can't be read from the mailbox, so that the user types it
 * himself. The answer for the given site decides whether anything is drawn and which reason is
 * named. A link to the mailbox settings is added only where it can help and the user may go there.
 */
import { Anchor, Group, Text, Tooltip } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { useInstallation, usePages } from '../shell/context.ts';
import { canAccess } from '../shell/page.ts';

/**
 * Holds keys with their French text, not finished translations, so that the language is applied at
 * each render.
 */
const reasons = {
  offline: text('esantePortal.codeMailbox.offline', 'Boîte des codes injoignable'),
  reauthorize: text('esantePortal.codeMailbox.reauthorize', 'Boîte des codes à reconnecter'),
  mailbox: text('esantePortal.codeMailbox.mailbox', 'Boîte des codes en échec'),
};

/**
 * Used both to look up the page and as the target of the link, so the access check concerns the
 * page that is opened.
 */
const SETTINGS = '/misc/email-accounts';

interface Props {
  site: string;
  /** Called when the user leaves for the settings of his mailboxes. Without it, nothing leads there. */
  onCheck?(): void;
}

/** Says that the codes of an eHealth sign-in can't be read, beside the website (`PageSite`) that waits for one. */
export function EsanteCodeMailboxIssue({ site, onCheck }: Props) {
  const { t } = useTranslation();
  const { data: issue } = useAnswer('get-code-mailbox-issue', { name: site });
  const installation = useInstallation();
  const settings = usePages().find(({ path }) => path === SETTINGS);
  // Has to stay below the hooks, which React needs in the same order on each render.
  if (!issue) return null;
  const { email, reason } = issue;
  // `offline` gets no link, as the settings can't bring a connection back. With `mailbox`, an
  // `onCheck` and an accessible page, the link reads "Vérifier la boîte".
  const mayRepair = onCheck && reason !== 'offline' && settings && canAccess(settings, installation);
  const about = t(
    'esantePortal.codeMailbox.tooltip',
    'Le code ne peut pas être lu dans {{email}}. Saisissez-le vous-même.',
    { email },
  );
  return (
    <Group gap="xs" role="status" data-testid="esante-code-mailbox-issue">
      <Tooltip label={about} multiline maw="24rem">
        <Group gap="xs">
          <IconAlertTriangle size={16} color="var(--mantine-color-orange-text)" aria-hidden />
          <Text>{t(reasons[reason].key, reasons[reason].french)}</Text>
        </Group>
      </Tooltip>
      {mayRepair && (
        <Anchor component={Link} to={SETTINGS} onClick={onCheck}>
          {reason === 'reauthorize'
            ? t('emailSettingsPage.actionReauthorize', 'Se reconnecter')
            : t('esantePortal.codeMailbox.check', 'Vérifier la boîte')}
        </Anchor>
      )}
    </Group>
  );
}

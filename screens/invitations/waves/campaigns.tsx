/*
 * Lists the invitation campaigns as cards with their progress and the actions that their status
 * allows. The list sorts the campaigns into three groups and keeps the last one folded away behind
 * a button. The cards change nothing themselves: they report an action together with its campaign
 * to the owner, which carries it out and passes down new campaigns. The only state here is what is
 * unfolded.
 */
import { Badge, Button, Card, Collapse, Group, Progress, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { type CampaignAction, channelOf, isActiveCampaign } from '#shared/invitations/campaigns.ts';
import { shownCount } from '../../data/numbers.ts';
import { Empty } from '../../ui/pages/states.tsx';
import { stateOf } from './invite-texts.ts';
import { InvitesUnread } from './invites-unread.tsx';
import type { PageCampaign } from './load.ts';
import classes from './waves.module.css';

interface Actions {
  /**
   * Disables the action buttons on all cards at once, not just on the one that was used. The texts
   * can still be unfolded.
   */
  isBusy: boolean;
  onAction(action: CampaignAction, campaign: PageCampaign): void;
}

/** The waves that are under way, then the paused ones. The finished ones are shown on request. */
export function InviteCampaignList({
  campaigns,
  isComplete,
  ...actions
}: Actions & {
  campaigns: readonly PageCampaign[];
  /** False if some couldn't be read. */
  isComplete: boolean;
}) {
  const { t } = useTranslation();
  const active = campaigns.filter(isActiveCampaign);
  const stopped = campaigns.filter(({ status }) => status === 'stopped');
  // Takes whatever is in neither of the other groups, so a campaign with an unexpected status is
  // still listed. The comparison is by object, which works because all three lists come from the
  // same array.
  const finished = campaigns.filter((campaign) => !active.includes(campaign) && !stopped.includes(campaign));
  // With nothing under way, the finished ones are what there is to see.
  const [isAll, setAll] = useState(finished.length === campaigns.length);
  // Passes the same busy flag and handler to each card, whichever group it is in.
  const cards = (some: readonly PageCampaign[]) =>
    some.map((campaign) => <InviteCampaignCard key={campaign.id} campaign={campaign} {...actions} />);
  // Is false when everything could be read, which React renders as nothing and which lets the
  // fallback below take over.
  const unread = !isComplete && <InvitesUnread />;
  // An empty list proves that nothing was sent only if it is complete. Otherwise the notice about
  // unread invitations takes the place of the claim that there are none.
  if (!campaigns.length)
    return (
      unread || <Empty>{t('invitePatients.noCampaigns', 'Aucune invitation n’a encore été envoyée.')}</Empty>
    );
  return (
    <Stack gap="sm" className={classes.campaigns}>
      {unread}
      {cards(active)}
      {cards(stopped)}
      {finished.length > 0 && (
        <Button variant="subtle" aria-expanded={isAll} onClick={() => setAll(!isAll)}>
          {t('inviteWave.finished', 'Campagnes terminées ({{n}})', { n: shownCount(finished.length) })}
        </Button>
      )}
      {isAll && cards(finished)}
    </Stack>
  );
}

function InviteCampaignCard({ campaign, isBusy, onAction }: Actions & { campaign: PageCampaign }) {
  const { t } = useTranslation();
  const [isTextShown, setTextShown] = useState(false);
  // A campaign without progress counts as all zeros, and so does a single missing count, so the
  // sums and comparisons below work on numbers.
  const { total = 0, sent = 0, failed = 0, skipped = 0, pending = 0 } = campaign.progress ?? {};
  const { label, color } = stateOf(campaign);
  // The plain count selects the singular or plural text, and the formatted n is what is printed: 1
  // gives « 1 échec », 3 gives « 3 échecs ».
  const counted = (count: number) => ({ count, n: shownCount(count) });
  // Only reports the action. Stopping serves both to cancel a campaign that awaits review and to
  // pause a running one; just the label differs.
  const button = (action: CampaignAction, text: string) => (
    <Button size="compact-sm" variant="default" disabled={isBusy} onClick={() => onAction(action, campaign)}>
      {text}
    </Button>
  );
  // The bar measures what has been dealt with, including failures and skips, while the text counts
  // what was sent. With 200 in total, 50 pending and 10 failed, the bar stands at (200 - 50) * 100
  // / 200 = 75, though at most 140 were sent. A total of zero gives 0 instead of a division by
  // zero. Failed and skipped counts of zero become false and are filtered out before joining, so
  // no stray separator appears. Resending depends only on there being failures, whatever the
  // status.
  return (
    <Card data-campaign={campaign.id}>
      <Stack gap="sm">
        <Group justify="space-between" wrap="nowrap">
          <Text fw={600}>
            {channelOf(campaign) === 'email'
              ? t('invitePatients.channelEmail', 'E-mail')
              : t('invitePatients.channelSms', 'SMS')}{' '}
            · {printedDay(campaign.created_at.slice(0, 10))}
            {campaign.sender_name && (
              <Text span c="dimmed">
                {' '}
                {joined(' · ', campaign.sender_name, campaign.doctorName, campaign.sms_sender)}
              </Text>
            )}
          </Text>
          <Badge variant="light" color={color} flex="none">
            {t(label.key, label.french)}
          </Badge>
        </Group>
        <Progress
          color={color}
          value={total ? ((total - pending) * 100) / total : 0}
          aria-label={t('inviteWave.progress', '{{sent}} sur {{total}} envoyés', {
            sent: shownCount(sent),
            total: shownCount(total),
          })}
        />
        <Text>
          {[
            t('inviteWave.progress', '{{sent}} sur {{total}} envoyés', {
              sent: shownCount(sent),
              total: shownCount(total),
            }),
            failed > 0 &&
              t('inviteWave.failedN', {
                ...counted(failed),
                defaultValue_one: '{{n}} échec',
                defaultValue_other: '{{n}} échecs',
              }),
            skipped > 0 &&
              t('inviteWave.skippedN', {
                ...counted(skipped),
                defaultValue_one: '{{n}} écarté',
                defaultValue_other: '{{n}} écartés',
              }),
          ]
            .filter(Boolean)
            .join(' · ')}
        </Text>
        {campaign.status === 'rejected' && campaign.review_note && (
          <Text c="var(--mantine-color-error)">{campaign.review_note}</Text>
        )}
        <Group gap="sm">
          {campaign.status === 'pending_review' &&
            button('stop', t('invitePatients.cancelCampaign', 'Annuler l’envoi'))}
          {campaign.status === 'in_progress' && button('stop', t('inviteWave.pause', 'Mettre en pause'))}
          {campaign.status === 'stopped' && button('continue', t('inviteWave.resume', 'Reprendre l’envoi'))}
          {failed > 0 &&
            button(
              'resend-failed',
              t('inviteWave.resend', 'Renvoyer les échecs ({{n}})', { n: shownCount(failed) }),
            )}
          <Button
            ml="auto"
            size="compact-sm"
            variant="subtle"
            aria-expanded={isTextShown}
            onClick={() => setTextShown(!isTextShown)}
          >
            {t('inviteWave.text', 'Texte')}
          </Button>
        </Group>
        <Collapse expanded={isTextShown}>
          {campaign.email_subject && <Text fw={600}>{campaign.email_subject}</Text>}
          <Text className={classes.sentText}>{campaign.message_template}</Text>
        </Collapse>
      </Stack>
    </Card>
  );
}

/*
 * Joins the kinds of correspondence, e-mail first and then what extensions add, into one entry for
 * the rail and a row of tabs. Both read the same hook, which picks the page of each kind for the
 * doctor or the practice and drops those not shown. Nothing is stored here: counts and visibility
 * come from each kind's own hooks at each render.
 */
import { Badge, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { text } from '../data/text.ts';
import { useExtensions } from '../shell/extensions.tsx';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { type CorrespondenceKind, correspondence } from './extension-points.ts';
import { useHasPracticeMail, useMailUnread, useMayUseMail, usePracticeMailUnread } from './unread.ts';

const mail: CorrespondenceKind = {
  label: text('navbarInit.mail', 'E-mails'),
  doctor: { path: '/mail', useIsShown: useMayUseMail, useCount: useMailUnread },
  practice: { path: '/practice/mail', useIsShown: useHasPracticeMail, useCount: usePracticeMailUnread },
};

/** The kinds that this person may use, with their unread messages. The list of kinds never changes, so hooks may run. */
function useKinds(scope: 'doctor' | 'practice') {
  return [mail, ...useExtensions(correspondence)]
    .map((kind) => {
      // Both hooks run even for a kind that is then hidden. Filtering first would change the
      // number of hooks between renders, which React forbids.
      const { path, useIsShown, useCount } = kind[scope];
      return { path, label: kind.label, isShown: useIsShown(), count: useCount() };
    })
    .filter(({ isShown }) => isShown);
}

/** The one entry on the rail, for all kinds of correspondence. */
export const correspondenceEntry = (scope: 'doctor' | 'practice') => ({
  // The rail is narrower than the word.
  label: text('correspondence.railTitle', 'Correspon\u00ADdance'),
  useCount: () => useKinds(scope).reduce((sum, { count }) => sum + count, 0),
  useIsShown: () => useKinds(scope).length > 0,
  useIsHere() {
    // Only the exact path counts, so an address below a kind's page, such as /mail/x, doesn't.
    const { pathname } = useLocation();
    return useKinds(scope).some(({ path }) => path === pathname);
  },
  useTarget() {
    const kinds = useKinds(scope);
    // The first kind with something unread wins: with counts 0 and 3, the second opens. With
    // nothing unread it is the first kind shown, and with none shown the e-mail page.
    return (kinds.find(({ count }) => count > 0) ?? kinds[0])?.path ?? mail[scope].path;
  },
});

/** Leads from one kind to another, where there are several. */
export function CorrespondenceTabs({ scope }: { scope: 'doctor' | 'practice' }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const kinds = useKinds(scope);
  // Has to stay below the hooks, which must all run at each render.
  if (kinds.length < 2) return null;
  return (
    <SegmentedControl
      aria-label={t('correspondence.title', 'Correspondance')}
      value={pathname}
      onChange={(path) => void navigate(path)}
      data={kinds.map(({ path, label, count }) => ({
        value: path,
        label: (
          <Group gap="xs" wrap="nowrap">
            {t(label.key, label.french)}
            {count > 0 && (
              <Badge variant="filled" color="red.9" size="sm" radius="xl" flex="none" circle={count < 10}>
                {count}
              </Badge>
            )}
          </Group>
        ),
      }))}
    />
  );
}

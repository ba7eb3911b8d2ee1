import { ActionIcon } from '@mantine/core';
import { IconHelp } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { useSlice } from '../data/observable.ts';
import { useBreadcrumbs } from '../ui/pages/breadcrumbs.ts';
import { help } from './help.ts';
import { helpScopes } from './scopes.ts';

/** Opens the help at the articles of the present page. */
export function HelpButton() {
  const { t } = useTranslation();
  const isOpen = useSlice(help, (state) => state.isOpen);
  const scope = useHelpScope();
  const label = t('help.button', 'Aide');
  return (
    <ActionIcon
      data-help-button
      aria-label={label}
      title={label}
      aria-expanded={isOpen}
      onClick={() => help.toggle(scope)}
    >
      <IconHelp size={18} />
    </ActionIcon>
  );
}

/** The scope of the open page, or of the nearest page above it. */
function useHelpScope(): string {
  const { pathname } = useLocation();
  const trail = useBreadcrumbs().map(({ path }) => path);
  return [pathname, ...trail.toReversed()].map((path) => helpScopes[path]).find(Boolean) ?? 'all';
}

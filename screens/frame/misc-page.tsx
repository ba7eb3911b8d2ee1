/*
 * Builds the tiles from the list of pages, so no tile is written here by hand.
 */
import { Card, SimpleGrid, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { PageFrame } from '../ui/page-frame.tsx';
import { useInstallation, usePages } from './context.ts';
import { isOffered } from './page.ts';

/** The hub of settings and tools: a tile for every page that names it. */
export function MiscPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  // A page joins by setting under to '/misc', as workLeaveSettingsPage does, and shows only if the
  // installation offers it. The tiles keep the order of the list.
  const tiles = usePages().filter((page) => page.under === '/misc' && isOffered(page, installation));
  return (
    <PageFrame>
      <SimpleGrid cols={{ base: 2, md: 3, xl: 4 }}>
        {tiles.map(({ path, title }) => (
          <Card key={path} component={Link} to={path}>
            <Text>{t(title.key, title.french)}</Text>
          </Card>
        ))}
      </SimpleGrid>
    </PageFrame>
  );
}

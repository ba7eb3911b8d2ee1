/*
 * Splits the trail from `useBreadcrumbs` in two: the last entry names the heading, those before it
 * become links, translated from their key and French text.
 */
import { Anchor, Text, Title } from '@mantine/core';
import { Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useBreadcrumbs } from './breadcrumbs.ts';
import classes from './layouts.module.css';

/** The page's heading, after links to the pages above it. */
export function PageTitle({ title }: { title?: string }) {
  const { t } = useTranslation();
  const trail = useBreadcrumbs();
  // Undefined for an empty trail, which leaves the heading blank unless `title` is given. With
  // three entries, two are links and the third is here.
  const here = trail.at(-1);
  return (
    <div className={classes.title}>
      {trail.slice(0, -1).map(({ path, title: above }) => (
        <Fragment key={path}>
          <Anchor component={Link} to={path} c="dimmed">
            {t(above.key, above.french)}
          </Anchor>
          <Text span c="dimmed" aria-hidden>
            ›
          </Text>
        </Fragment>
      ))}
      <Title order={1}>{title ?? (here && t(here.title.key, here.title.french))}</Title>
    </div>
  );
}

/*
 * Shows the child pages of whichever page is open, so one component can serve several hubs.
 */
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { PageFrame } from '../ui/page-frame.tsx';
import { useTrail } from '../ui/trail.ts';
import { useInstallation, usePages } from './context.ts';
import classes from './hub-page.module.css';
import { isOffered } from './page.ts';

/** A page that leads to others: a tile for every page whose row stands under this one. */
export function HubPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  // The last step of the trail is the current page.
  const here = useTrail().at(-1)?.path;
  const tiles = usePages().filter((page) => page.under === here && isOffered(page, installation));
  // The id comes from the path with its slashes turned into hyphens:
  // '/settings/patient-layout/work-leave-certificate' gives
  // 'misc-settings-patient-layout-work-leave-certificate'.
  return (
    <PageFrame>
      <ul className={classes.tiles}>
        {tiles.map(({ path, title, icon: Icon }) => (
          <li key={path}>
            <Link to={path} id={`misc${path.replaceAll('/', '-')}`}>
              {Icon && <Icon size={18} stroke={1.6} />}
              {t(title.key, title.french)}
            </Link>
          </li>
        ))}
      </ul>
    </PageFrame>
  );
}

import { Notifications } from '@mantine/notifications';
import { useEffect } from 'react';
import classes from './notices.module.css';

/**
 * Shows notices in a status line along the bottom of the window, so that they never cover a button. The line
 * publishes its height as `--notices-height`; when several notices make it grow, the page above gives way.
 */
export function Notices() {
  useEffect(() => {
    const line = document.querySelector<HTMLElement>(`.${classes.line}[data-position=bottom-center]`);
    if (!line) return;
    const observer = new ResizeObserver(() =>
      document.documentElement.style.setProperty('--notices-height', `${line.offsetHeight}px`),
    );
    observer.observe(line);
    return () => observer.disconnect();
  }, []);
  return (
    <Notifications
      position="bottom-center"
      autoClose={3000}
      transitionDuration={0}
      withinPortal={false}
      classNames={{ root: classes.line, notification: classes.notice }}
    />
  );
}

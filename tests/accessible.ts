import axe from 'axe-core';
import type { Page } from 'puppeteer-core';

/** The accessibility faults of what the page shows, in light or dark colours. */
export async function seriousFaults(page: Page, scheme: 'light' | 'dark'): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  return page.evaluate(async (scheme) => {
    document.documentElement.dataset.mantineColorScheme = scheme;
    // Frames hold printed sheets, which run no script.
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run({
      iframes: false,
      // Only colours differ in the dark.
      ...(scheme === 'dark' && { runOnly: ['color-contrast', 'link-in-text-block'] }),
    });
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) =>
        nodes.slice(0, 3).map(({ html, failureSummary }) => `${scheme}, ${id}: ${html} ${failureSummary}`),
      );
  }, scheme);
}

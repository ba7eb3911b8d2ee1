/*
 * Runs the system links through a real helper, with fake programs in place of the Linux commands.
 * The scripts and the tests tell each other their state by files in the programs' folder, which
 * all tests share. `XDG_CONFIG_HOME` points to that folder as well, so the login item is written
 * there and not into the user's own settings.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { fakePrograms } from './fake-programs.ts';
import { Helper } from './helper.ts';
import { systemLinks } from './system.ts';

describe.runIf(process.platform === 'linux')('what a Linux session tells and does', () => {
  const programs = fakePrograms();
  // One helper per test, so that tests don't affect each other.
  let helper: Helper;
  let system: ReturnType<typeof systemLinks>;
  beforeEach(() => {
    helper = new Helper();
    system = systemLinks(helper, 'Vuzo', '/srv/cabinet');
  });
  afterEach(() => helper.close());
  beforeAll(() => vi.stubEnv('XDG_CONFIG_HOME', programs.folder));
  afterAll(() => programs.remove());

  it('knows whether the desktop is dark, and hears when that changes, from the next helper too', async () => {
    expect(await system.isDark()).toBe(false); // a machine without a desktop
    // Answers `call` once and otherwise reports two changes, then kills the process that started
    // it. The watch must therefore carry on in another helper.
    programs.put(
      'gdbus',
      `if (args[0] === 'call') console.log('(<<uint32 1>>,)');
       else {
         console.log("portal: Settings.SettingChanged ('org.gnome.desktop.interface', 'color-scheme', <'prefer-dark'>)");
         console.log("portal: Settings.SettingChanged ('org.freedesktop.appearance', 'color-scheme', <uint32 1>)");
         setTimeout(() => process.kill(process.ppid, 'SIGKILL'), 200);
       }`,
    );
    expect(await system.isDark()).toBe(true);
    const heard = vi.fn();
    const stop = system.onThemeChange(heard);
    await vi.waitFor(() => expect(heard.mock.calls).toEqual([[true], [true]]), 60_000);
    stop();
  });

  it('lists the mounted drives that can be unplugged', async () => {
    // Only the last drive is both mounted and removable, and the blank in its path must survive.
    programs.put(
      'lsblk',
      `console.log(JSON.stringify({ blockdevices: [
         { mountpoint: '/', hotplug: false }, { mountpoint: null, hotplug: true },
         { mountpoint: '/media/anna/CLE USB', hotplug: true } ] }))`,
    );
    expect(await system.removableDrives()).toEqual(['/media/anna/CLE USB']);
  });

  it('delays a shutdown until everything is saved', async () => {
    // Leaves `holding` once it runs and `released` only when it is told to terminate. The end of
    // its input makes it exit without that mark, so a dying helper doesn't pass for a finished
    // shutdown.
    programs.put(
      'systemd-inhibit',
      `process.on('SIGTERM', () => { fs.writeFileSync(__dirname + '/released', ''); process.exit(); });
       fs.writeFileSync(__dirname + '/holding', '');
       process.stdin.on('end', () => process.exit()).resume();`,
    );
    // Announces the shutdown only when the lock is held, looking every 50 ms. Sooner, there would
    // be no delay to test.
    programs.put(
      'gdbus',
      `const end = () => fs.existsSync(__dirname + '/holding')
         ? console.log('login1: PrepareForShutdown (true,)') : setTimeout(end, 50);
       if (args[1] === '--system') end();
       process.stdin.on('end', () => process.exit()).resume();`,
    );
    const released = () => existsSync(join(programs.folder, 'released'));
    let beforeSaved: boolean | undefined;
    // Notes during the saving whether the lock was already gone. If saving never ran, the value
    // would stay undefined and fail the check below too.
    system.onSessionEnd(async () => {
      beforeSaved = released();
    });
    await vi.waitFor(() => expect(released()).toBe(true), 60_000);
    expect(beforeSaved).toBe(false);
  });

  it('keeps the computer awake until that is no longer wanted, also when the helper has died', async () => {
    const held = join(programs.folder, 'awake');
    // The file holds the process id of whoever started the program, and only a regular termination
    // removes it. After the helper is killed, the old id stays until a new helper starts the
    // program again.
    programs.put(
      'systemd-inhibit',
      `process.on('SIGTERM', () => { fs.rmSync(${JSON.stringify(held)}); process.exit(); });
       fs.writeFileSync(${JSON.stringify(held)}, String(process.ppid));
       process.stdin.on('end', () => process.exit()).resume();`,
    );
    const helperOf = () => (existsSync(held) ? Number(readFileSync(held, 'utf8')) : 0);
    await system.keepAwake(true);
    await vi.waitFor(() => expect(helperOf()).toBeGreaterThan(0), 60_000);
    expect(programs.calls('systemd-inhibit')[0]).toContain('--what=idle:sleep');
    const first = helperOf();
    process.kill(first, 'SIGKILL');
    // 0 means that the file is missing or still empty, and `first` that it is left from the killed
    // helper. Any other number belongs to a new one.
    await vi.waitFor(() => expect([0, first]).not.toContain(helperOf()), 60_000);
    await system.keepAwake(false);
    await vi.waitFor(() => expect(existsSync(held)).toBe(false), 60_000);
  });

  it('opens with the session while that is wanted, and says so only when it holds', async () => {
    const item = join(programs.folder, 'autostart', 'Vuzo.desktop');
    // The path has each character that needs care in an `Exec` line. The argument `--demo` is not
    // expected to return in it.
    vi.spyOn(process, 'argv', 'get').mockReturnValue(['node', '/opt/été "1" $x 100%\\main.mjs', '--demo']);
    expect(await system.openAtLogin(true)).toBe(true);
    // Two escapings lie on top of each other, the one for quoted arguments and the one for text
    // values. In the file a quote becomes `\\"`, a dollar sign `\\$` and one backslash four, while
    // the percent sign is doubled.
    expect(readFileSync(item, 'utf8')).toContain(
      `Exec="${process.execPath}" "/opt/été \\\\"1\\\\" \\\\$x 100%%\\\\\\\\main.mjs" "--data" "/srv/cabinet"\n`,
    );
    expect(await system.openAtLogin(false)).toBe(true);
    expect(existsSync(item)).toBe(false);
    // Nothing can be created below `/dev/null`, so the item can't be written. The answer must be
    // false and not a rejection.
    vi.stubEnv('XDG_CONFIG_HOME', '/dev/null');
    expect(await system.openAtLogin(true)).toBe(false);
  });
});

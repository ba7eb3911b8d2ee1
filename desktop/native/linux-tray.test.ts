/*
 * Plays the part of a desktop panel on a private session bus and checks that the tray icon
 * registers, shows its menu and reacts to a choice. The order matters: the icon is first refused
 * while no watcher exists, then the test takes the watcher's name, and only then can registration
 * succeed. The registration reveals the icon's bus address, which `gdbus` then uses to query it
 * from another process.
 */
import { type ChildProcess, execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import dbus from '@homebridge/dbus-native';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { sessionBus, showLinuxTray } from './linux-tray.ts';

const icon = readFileSync(join(import.meta.dirname, '../../resources/vuzo-tray-win-dark.ico'));
let daemon: ChildProcess;
/**
 * `error` is set only if a program can't be started; a failing exit code still means that it is
 * installed.
 */
const hasBus =
  process.platform === 'linux' && !['dbus-daemon', 'gdbus'].some((program) => spawnSync(program).error);

beforeAll(async () => {
  if (!hasBus) return;
  daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [address] = await once(daemon.stdout!, 'data');
  // The tray code, the panel below and the `gdbus` processes all find the bus through this
  // variable.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
});
afterAll(() => {
  // There is no daemon if the test is skipped.
  daemon?.kill();
});

it.runIf(hasBus)('shows an icon whose menu the panel can read and use', async () => {
  const quit = vi.fn();
  expect(await showLinuxTray('Vuzo', icon, [])).toBe(null);

  // A panel, as far as the icon needs one.
  const panel = sessionBus(dbus);
  let item = '';
  const watcher = 'org.kde.StatusNotifierWatcher';
  panel.exportInterface(
    {
      RegisterStatusNotifierItem(_: string, { sender }: { sender: string }) {
        // The sender is the connection's unique name on the bus, needed as the destination of
        // later calls.
        item = sender;
      },
    },
    '/StatusNotifierWatcher',
    { name: watcher, methods: { RegisterStatusNotifierItem: ['s', ''] }, properties: {}, signals: {} },
  );
  await new Promise((named) =>
    panel.invoke(
      {
        destination: 'org.freedesktop.DBus',
        path: '/org/freedesktop/DBus',
        interface: 'org.freedesktop.DBus',
        member: 'RequestName',
        signature: 'su',
        body: [watcher, 0],
      },
      named,
    ),
  );
  // Entries are numbered from 1, as 0 is the menu itself: "Quitter" has the number 2.
  const changeMenu = await showLinuxTray('Vuzo', icon, [
    { label: 'Vuzo', run() {} },
    { label: 'Quitter', run: quit },
  ]);
  const call = async (path: string, method: string, ...values: string[]) => {
    const options = [
      'call',
      '--session',
      '--dest',
      item,
      '--object-path',
      path,
      '--method',
      method,
      ...values,
    ];
    return (await promisify(execFile)('gdbus', options)).stdout;
  };
  const get = (name: string) =>
    call('/StatusNotifierItem', 'org.freedesktop.DBus.Properties.Get', 'org.kde.StatusNotifierItem', name);
  expect(await get('Title')).toBe("(<'Vuzo'>,)\n");
  expect(await get('IconPixmap')).toMatch(/^\(<\[\(16, 16, \[byte 0x/);
  // Asks for everything below the root, 0. The `--` keeps `gdbus` from taking the depth -1 for an
  // option.
  const layout = () => call('/MenuBar', 'com.canonical.dbusmenu.GetLayout', '0', '--', '-1', '[]');
  expect(await layout()).toContain("'label': <'Quitter'>");
  await call('/MenuBar', 'com.canonical.dbusmenu.Event', '2', 'clicked', '<0>', '0');
  expect(quit).toHaveBeenCalledOnce();
  // The same connection serves the new entries, so the next layout request already shows them.
  changeMenu!([{ label: 'Beenden', run() {} }]);
  expect(await layout()).toContain('Beenden');
  panel.connection.end();
});

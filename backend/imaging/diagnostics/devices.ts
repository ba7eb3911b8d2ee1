import { by, dentalMark, limited, listProbe, type Row, textIn, textOrNull } from './probe.ts';

interface Device {
  name: string;
  class: string;
  status: string;
  instanceId: string;
  manufacturer: string | null;
  problem: boolean;
}

/** Windows remembers each device that was ever plugged in; the state of those that aren't now is unknown. */
export const presenceOf = ({ status }: Device): string => (status === 'Unknown' ? 'absent' : 'present');

const LISTED_CLASSES = ['usb', 'media', 'image', 'hid'];

export const devices = listProbe<Device>({
  title: 'DEVICES',
  script: `Get-PnpDevice | Where-Object { $_.FriendlyName } | ForEach-Object {
  [ordered]@{ Name = $_.FriendlyName; Class = $_.Class; Status = [string]$_.Status; Id = $_.InstanceId; Maker = $_.Manufacturer }
} | ConvertTo-Json -Compress`,
  timeoutMs: 40_000,
  read(row: Row) {
    const status = textIn(row.Status) || 'Unknown';
    return {
      name: textIn(row.Name) || '(unnamed)',
      class: textIn(row.Class),
      status,
      instanceId: textIn(row.Id),
      manufacturer: textOrNull(row.Maker),
      problem: status !== 'OK' && status !== 'Unknown',
    };
  },
  about: ({ name, manufacturer, instanceId }) => [name, manufacturer, instanceId],
  write(all) {
    const shown = all.filter(
      (one) => one.looksDental || one.problem || LISTED_CLASSES.includes(one.class.toLowerCase()),
    );
    const lines = shown
      .sort(
        by(
          (one) => one.looksDental,
          (one) => one.problem,
          (one) => one.class,
        ),
      )
      .map((one) => {
        const about = [one.class || '?', one.name, one.manufacturer ?? '?', one.instanceId];
        return `  ${dentalMark(one)}${one.problem ? '[PROBLEM] ' : ''}${one.status} | ${about.join(' | ')}`;
      });
    const dental = all.filter(({ looksDental }) => looksDental).length;
    const problems = all.filter(({ problem }) => problem).length;
    return [
      `  total devices: ${all.length}; dental-matched: ${dental}; in problem state: ${problems}`,
      '  (listing dental + problem + USB/MEDIA/Image/HID classes only)',
      ...limited(lines),
    ];
  },
});

export const wia = listProbe({
  title: 'WIA DEVICES',
  script: `function Read-Text($device, $name) { try { [string]$device.Properties.Item($name).Value } catch { '' } }
(New-Object -ComObject WIA.DeviceManager).DeviceInfos | ForEach-Object {
  [ordered]@{ Id = $_.DeviceID; Type = [string]$_.Type; Name = Read-Text $_ 'Name'
    Description = Read-Text $_ 'Description'; Maker = Read-Text $_ 'Manufacturer' }
} | ConvertTo-Json -Compress`,
  timeoutMs: 30_000,
  read: (row) => ({
    deviceId: textIn(row.Id),
    name: textIn(row.Name),
    description: textIn(row.Description),
    manufacturer: textIn(row.Maker),
    type: WIA_TYPES[textIn(row.Type)] ?? textIn(row.Type),
  }),
  about: ({ name, description, manufacturer, deviceId }) => [name, description, manufacturer, deviceId],
  write: (all) => [
    '  (a sensor exposed here can be captured directly from ZUV, no vendor software needed)',
    ...(all.length ? [] : ['  (none)']),
    ...all.flatMap((one) => [
      `  ${dentalMark(one)}${one.name || '(no name)'} | type=${one.type || '?'} | ${one.manufacturer || '?'}`,
      `      id: ${one.deviceId}`,
      ...(one.description ? [`      desc: ${one.description}`] : []),
    ]),
  ],
});

const WIA_TYPES: Record<string, string | undefined> = { 1: 'scanner', 2: 'camera', 3: 'video' };

export const software = listProbe({
  title: 'INSTALLED SOFTWARE',
  script: `$folders = 'HKLM:\\SOFTWARE', 'HKLM:\\SOFTWARE\\WOW6432Node', 'HKCU:\\SOFTWARE' |
  ForEach-Object { $_ + '\\Microsoft\\Windows\\CurrentVersion\\Uninstall' } | Where-Object { Test-Path $_ }
Get-ChildItem $folders -ErrorAction SilentlyContinue | Where-Object { $_.GetValue('DisplayName') } | ForEach-Object {
  [ordered]@{ Name = [string]$_.GetValue('DisplayName'); Version = [string]$_.GetValue('DisplayVersion')
    Publisher = [string]$_.GetValue('Publisher'); Location = [string]$_.GetValue('InstallLocation') }
} | Sort-Object { $_.Name } -Unique | ConvertTo-Json -Compress`,
  timeoutMs: 30_000,
  read: (row) => ({
    name: textIn(row.Name),
    version: textOrNull(row.Version),
    publisher: textOrNull(row.Publisher),
    installLocation: textOrNull(row.Location),
  }),
  about: ({ name, publisher }) => [name, publisher],
  write: (all) => [
    `  total: ${all.length}; dental-matched: ${all.filter(({ looksDental }) => looksDental).length}`,
    ...limited(
      all
        .toSorted(
          by(
            (one) => one.looksDental,
            (one) => one.name,
          ),
        )
        .map((one) => {
          const about = [one.version ?? '?', one.publisher ?? '?', one.installLocation ?? '?'];
          return `  ${dentalMark(one)}${one.name} | ${about.join(' | ')}`;
        }),
    ),
  ],
});

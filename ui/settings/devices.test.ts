/*
 * Pins how platform strings become labels: "linux-Android-14" must match Android before Linux, and
 * "darwin" passes through unchanged.
 */
import { expect, test } from 'vitest';
import { devicePlatformLabel } from './devices';

test.each([
  ['WIN_x64', 'Windows'],
  ['mac_arm64', 'macOS'],
  ['linux-Android-14', 'Android'],
  ['darwin', 'darwin'],
  ['', '未知设备'],
  ['unknown', '未知设备'],
])('the platform "%s" is called %s', (platform, label) => {
  expect(devicePlatformLabel(platform)).toBe(label);
});

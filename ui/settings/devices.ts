const PLATFORMS: readonly (readonly [RegExp, string])[] = [
  [/android/i, 'Android'],
  [/^win/i, 'Windows'],
  [/^mac/, 'macOS'],
  [/^linux/, 'Linux'],
];

export const devicePlatformLabel = (platform: string): string =>
  PLATFORMS.find(([form]) => form.test(platform))?.[1] ?? (platform || '未知设备');

const PLATFORMS: readonly (readonly [RegExp, string])[] = [
  [/android/i, 'Android'],
  [/^win/i, 'Windows'],
  [/^mac/, 'macOS'],
  [/^linux/, 'Linux'],
  // What a client says of a system that it doesn't know.
  [/^(unknown)?$/, '未知设备'],
];

export const devicePlatformLabel = (platform: string): string =>
  PLATFORMS.find(([form]) => form.test(platform))?.[1] ?? platform;

import { expect, test } from 'vitest';
import { fitTitle, splitTitle } from './cover-compose';
import { imageServicesOf, sizeFor } from './cover-services';

/** Every character is as wide as its font is high. */
const surface = {
  font: '',
  measureText: (text: string) =>
    ({ width: [...text].length * Number(/(\d+)px/.exec(surface.font)?.[1]) }) as TextMetrics,
};

test('a title is as large as its place allows', () => {
  expect(fitTitle(surface, '雨')).toEqual({ size: 150, lines: ['雨'] });
  const { size, lines } = fitTitle(surface, '雨'.repeat(60));
  expect([size, lines.length]).toEqual([74, 4]);
  surface.font = '100px serif';
  expect(splitTitle(surface, '夜雨𠮷', 200)).toEqual(['夜雨', '𠮷']);
  expect(splitTitle(surface, '夜雨', 50)).toEqual(['夜', '雨']);
});

test('who can draw a cover, and in which sizes', () => {
  const provider = (id: string, fields: object) => ({
    id,
    name: id,
    baseUrl: '',
    enabled: true,
    hasKey: true,
    models: [{ id: 'm' }],
    apiType: 'openai-responses' as const,
    ...fields,
  });
  const services = imageServicesOf([
    provider('own', {}),
    provider('no key', { hasKey: false }),
    provider('text only', { apiType: 'anthropic-messages' }),
    provider('gateway text', { managed: 'nimbra' }),
    provider('gateway', { managed: 'nimbra', imageOnly: true }),
  ]);
  expect(services.map(({ providerId }) => providerId)).toEqual(['gateway', 'own']);
  expect(sizeFor(services[0], '1024x1792')).toBe('1024x1536');
  expect(sizeFor(services[0], '1024x1024')).toBe('1024x1024');
  expect(sizeFor(services[1], '')).toBe('');
});

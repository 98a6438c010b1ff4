// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { TrustRequest } from '../../common/records/host';
import { withRequest } from './HostTrustModal';

test('a device waits once for each of its keys', () => {
  const request = (deviceId: string, publicKey: string) => ({ deviceId, publicKey }) as TrustRequest;
  const asked = [request('手机', 'k1'), request('手机', 'k1'), request('手机', 'k2'), request('平板', 'k1')];
  expect(asked.reduce(withRequest, [] as readonly TrustRequest[])).toEqual([asked[0], asked[2], asked[3]]);
});

import { useState } from 'react';
import { Chip, ChipGroup } from '../widgets/Chip';
import { ClampText } from '../widgets/ClampText';
import { DiffLines } from '../widgets/DiffLines';
import { Disclosure } from '../widgets/Disclosure';
import { HostPill } from '../widgets/HostPill';
import { InfiniteMore } from '../widgets/InfiniteMore';
import { Labelled } from '../widgets/Labelled';
import { TextLink } from '../widgets/TextLink';
import { Sample, Section } from './Sample';

const GENRES = ['悬疑', '古言', '科幻'];
const LONG = '檐下的灯笼晃了两晃，终于还是灭了。沈砚之收起伞，没有急着敲门。'.repeat(6);

export function Content() {
  const [genre, setGenre] = useState('悬疑');
  const nothing = () => {};
  return (
    <Section title="正文与列表">
      <Sample title="Labelled、Chip、TextLink" stack>
        <Labelled
          label="题材"
          hint={
            <>
              决定用哪一套写法。<TextLink onClick={() => setGenre('')}>清除</TextLink>
            </>
          }
        >
          <ChipGroup label="题材">
            {GENRES.map((name) => (
              <Chip key={name} pressed={name === genre} onClick={() => setGenre(name)}>
                {name}
              </Chip>
            ))}
            <Chip pressed={false} disabled onClick={nothing}>
              仙侠
            </Chip>
            <Chip onClick={nothing}>换一批</Chip>
          </ChipGroup>
        </Labelled>
      </Sample>
      <Sample title="HostPill">
        <HostPill ws={{ storageMode: 'cloud', cloudUsedBytes: 1_572_864 }} />
        <HostPill ws={{ hostIsMe: true, localPath: '/home/lin/写作/雨夜归人' }} />
        <HostPill ws={{ hostDeviceName: '书房的电脑', hostOnline: true }} />
        <HostPill ws={{ hostDeviceName: '书房的电脑', hostOnline: false }} />
        <HostPill ws={{}} />
      </Sample>
      <Sample title="Disclosure、ClampText" stack>
        <Disclosure summary="高级选项">多数时候不用改。</Disclosure>
        <Disclosure summary="本章带上的设定（2）" open>
          沈砚之、临江旧宅
        </Disclosure>
        <ClampText text={LONG} maxLines={2} />
        <ClampText text="短的文字不用展开。" maxLines={2} />
      </Sample>
      <Sample title="DiffLines、InfiniteMore" stack>
        <DiffLines
          lines={[
            { kind: 'd-hunk', text: '第 12 行' },
            { kind: 'd-ctx', text: '檐下的灯笼晃了两晃。' },
            { kind: 'd-del', text: '他敲了敲门。' },
            { kind: 'd-add', text: '他没有急着敲门。' },
          ]}
        />
        <InfiniteMore hasMore busy onLoadMore={nothing} />
        <InfiniteMore hasMore={false} busy={false} onLoadMore={nothing} />
      </Sample>
    </Section>
  );
}

import { useState } from 'react';
import { StageModelPicker } from '../assistant/StageModelPicker';
import { GenreRulesToggle } from '../library/GenreRulesToggle';
import { PlanStepSkills } from '../library/PlanStepSkills';
import { VariantRow } from '../library/PromptVariantRow';
import { ModelRoutesButton } from '../settings/ModelRoutesButton';
import { useChatModels } from '../state/chat-models';
import { modelKey } from '../state/model-routes';
import { buildScopeRows } from '../state/scope-rows';
import { BookScopePicker } from '../widgets/BookScopePicker';
import { ModelPicker } from '../widgets/ModelPicker';
import { PresetTextPicker } from '../widgets/PresetTextPicker';
import { TextArea } from '../widgets/TextArea';
import { Sample, Section } from './Sample';

const BOOK = 'gallery-book';

const { rows, others } = buildScopeRows(
  [
    { id: 'a', name: 'yuye', hostIsMe: true, localPath: '/home/lin/写作/长篇/雨夜归人' },
    { id: 'b', name: '短篇练习', hostIsMe: true, localPath: '/home/lin/写作/短篇练习' },
    { id: 'c', name: '大江东去', storageMode: 'cloud' },
    { id: 'd', name: '旧稿', hostDeviceId: 'x', hostDeviceName: '书房的电脑', hostOnline: false },
  ],
  [
    { id: 'a', name: '雨夜归人' },
    { id: 'c', name: '大江东去' },
  ],
);

const HOOKS = ['灭掉的灯笼', '半块玉佩', '没有寄出的信', '多出来的一个人'].flatMap((title, at) =>
  ['悬念', '误会', '身世', '旧物'].map((group) => ({
    id: `${group}${at}`,
    title,
    text: `${title}第一次出现时不解释，隔十章再由另一个人物提起，读者会自己连起来。`,
    group,
  })),
);

export function Pickers() {
  const { models, defaultModel, loading } = useChatModels();
  const [model, setModel] = useState('');
  const [space, setSpace] = useState('a');
  const [variant, setVariant] = useState('');
  const [hook, setHook] = useState('');
  const nothing = () => {};

  return (
    <Section title="选择器">
      <Sample title="ModelPicker" stack>
        <div>
          <ModelPicker
            models={models}
            value={model || (defaultModel ? modelKey(defaultModel) : '')}
            defaultKey={defaultModel ? modelKey(defaultModel) : ''}
            loading={loading}
            prefer="down"
            onChange={setModel}
            onAdd={nothing}
          />
        </div>
        <div>
          <ModelPicker models={[]} value="" defaultKey="" loading onChange={nothing} onAdd={nothing} />{' '}
          <ModelPicker models={[]} value="" defaultKey="" onChange={nothing} onAdd={nothing} />
        </div>
      </Sample>
      <Sample title="StageModelPicker" stack>
        <StageModelPicker workspaceId={BOOK} stage="write" prominent onAdd={nothing} />
      </Sample>
      <Sample title="ModelRoutesButton">
        <ModelRoutesButton workspaceId={BOOK} />
      </Sample>
      <Sample title="BookScopePicker" stack>
        <BookScopePicker rows={rows} others={others} value={space} onChange={setSpace} onManage={nothing} />
      </Sample>
      <Sample title="PresetTextPicker、PromptVariantRow" stack>
        <TextArea label="伏笔" value={hook} onChange={setHook} />
        <div>
          <PresetTextPicker
            items={HOOKS}
            label="伏笔点子"
            header="点一个填进去，再按这本书改。"
            onPick={({ text }) => setHook(text)}
          />
        </div>
        <VariantRow
          unit={{ key: 'scene', title: '场景规划', note: '写正文前先排好这一章的场景', selectable: true }}
          variants={[{ id: 'tight', title: '紧凑版' }]}
          value={variant}
          onChange={setVariant}
        />
      </Sample>
      <Sample title="GenreRulesToggle、PlanStepSkills" wide stack>
        <GenreRulesToggle workspaceId={BOOK} scope="chapter" picker />
        <PlanStepSkills workspaceId={BOOK} planId="plan" stepKey="outline" skills={[]} appliedSkillIds={[]} />
      </Sample>
    </Section>
  );
}

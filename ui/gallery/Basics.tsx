import { useState } from 'react';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { IconButton } from '../widgets/IconButton';
import {
  IconCheck,
  IconCloud,
  IconMore,
  IconPlus,
  IconRefresh,
  IconSearch,
  IconTrash,
} from '../widgets/icons';
import { MiniMenu } from '../widgets/MiniMenu';
import { NumberField } from '../widgets/NumberField';
import { Seg } from '../widgets/Seg';
import { SelectPopover } from '../widgets/SelectPopover';
import { Switch } from '../widgets/Switch';
import { Tabs } from '../widgets/Tabs';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import { Sample, Section } from './Sample';

const VIEWS = [
  { value: 'list', label: '列表', title: '一行一个文件' },
  { value: 'grid', label: '网格', title: '一格一个文件' },
  { value: 'columns', label: '分栏', title: '一栏一层文件夹' },
];

const BOOKS = [
  { value: 'lantern', label: '《雨夜归人》', sub: '已写 42 章 · 连载中' },
  { value: 'river', label: '《大江东去》', sub: '已写 8 章' },
  { value: 'draft', label: '《未命名的长篇》', sub: '文件夹不在这台电脑上', disabled: true },
];

export function Basics() {
  const [name, setName] = useState('雨夜归人');
  const [note, setNote] = useState('第三章的对话太满，留一点空白。');
  const [on, setOn] = useState(true);
  const [view, setView] = useState('list');
  const [tab, setTab] = useState('overview');
  const [book, setBook] = useState('lantern');
  const nothing = () => {};

  return (
    <Section title="按钮与输入">
      <Sample title="Button" wide>
        <Button variant="primary">开始写作</Button>
        <Button icon={<IconPlus />}>新建章节</Button>
        <Button variant="ghost">稍后再说</Button>
        <Button variant="danger" icon={<IconTrash />}>
          删除
        </Button>
        <Button variant="primary" busy>
          保存中…
        </Button>
        <Button disabled>不可用</Button>
        <Button size="sm" variant="primary">
          小按钮
        </Button>
        <Button size="sm">小按钮</Button>
      </Sample>
      <Sample title="IconButton">
        <IconButton label="刷新">
          <IconRefresh />
        </IconButton>
        <IconButton label="搜索" aria-pressed>
          <IconSearch />
        </IconButton>
        <IconButton label="删除" disabled>
          <IconTrash />
        </IconButton>
        <IconButton label="新建" size="sm">
          <IconPlus size={14} />
        </IconButton>
      </Sample>
      <Sample title="Badge">
        <Badge>草稿</Badge>
        <Badge tone="accent" icon={<IconCloud size={11} />}>
          云空间
        </Badge>
        <Badge tone="ok" icon={<IconCheck size={11} />}>
          本机托管
        </Badge>
        <Badge tone="warn">未结算 3</Badge>
        <Badge tone="danger">冲突</Badge>
      </Sample>
      <Sample title="TextField、NumberField" stack>
        <TextField label="书名" value={name} onChange={setName} hint="会出现在书架和标签页上。" />
        <TextField label="作者" value="" onChange={nothing} placeholder="笔名" error="请填写笔名" />
        <TextField
          aria-label="搜索文件"
          icon={<IconSearch size={15} />}
          value=""
          onChange={nothing}
          placeholder="搜索文件…"
        />
        <TextField label="服务地址" value="由管理员设定" onChange={nothing} disabled />
        <NumberField label="从第几章" value={12} onChange={nothing} />
      </Sample>
      <Sample title="TextArea、Checkbox、Switch" stack>
        <TextArea label="修改意见" value={note} onChange={setNote} />
        <Checkbox checked={on} onChange={setOn}>
          写完一章后自动结算
        </Checkbox>
        <Checkbox checked={false} onChange={nothing} disabled>
          同步到手机（先登录）
        </Checkbox>
        <Switch
          label="关闭窗口时留在托盘"
          hint="手机下发的任务继续在后台写。"
          checked={on}
          onChange={setOn}
        />
      </Sample>
      <Sample title="SelectPopover、Seg、MiniMenu">
        <SelectPopover
          label="书"
          value={book}
          options={BOOKS}
          onChange={setBook}
          heading={{ title: '在哪本书里写', hint: '只列出这台电脑上的书' }}
        />
        <SelectPopover label="方案" value={null} options={[]} onChange={nothing} />
        <Seg label="视图" value={view} options={VIEWS} onChange={setView} />
        <MiniMenu
          label={<IconMore />}
          title="更多操作"
          items={[
            { label: '导出全书', hint: 'TXT', onClick: nothing },
            { label: '重新结算', disabled: true, onClick: nothing },
            { label: '移出书架', danger: true, onClick: nothing },
          ]}
        />
      </Sample>
      <Sample title="Tabs" stack>
        <Tabs
          label="本书资料"
          value={tab}
          onChange={setTab}
          tabs={[
            { value: 'overview', label: '总览' },
            { value: 'people', label: '人物' },
            { value: 'hooks', label: '伏笔', badge: <Badge tone="warn">2</Badge> },
            { value: 'world', label: '世界观' },
          ]}
        />
      </Sample>
    </Section>
  );
}

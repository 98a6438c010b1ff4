import { type KeyboardEvent, useState } from 'react';
import { newCharacterContent } from '../book/card-edits';
import {
  type CharacterCard,
  cardFields,
  cardName,
  TIER_LABEL,
  TIER_ORDER,
  type Tier,
} from '../book/characters';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { useUnsaved } from '../state/use-unsaved';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { useDrawerConfirmState } from '../widgets/confirm';
import { Dim } from '../widgets/Dim';
import { Drawer } from '../widgets/Drawer';
import { isEnterSubmit } from '../widgets/keys';
import { TextField } from '../widgets/TextField';
import styles from './CharacterDrawer.module.css';

const NAME_MAX = 12;
const ROLE_MAX = 40;

const BLANK: { readonly name: string; readonly role: string; readonly tier: Tier } = {
  name: '',
  role: '',
  tier: 'support',
};

interface AddCharacterDrawerProps {
  bookTitle: string;
  /** The book's setting collection. */
  base: { readonly id: string; readonly name: string };
  existing: readonly CharacterCard[];
  /** All characters are known, so a namesake would be found. */
  canSave: boolean;
  onClose: () => void;
  onAdded: (card: CharacterCard) => void;
}

/** What is wrong with the name; an empty one is only not ready. */
function nameError(name: string, existing: readonly CharacterCard[], canSave: boolean): string {
  // The page shows the card under this name: "苏瑶（替身）" would go into the card of 苏瑶.
  const shown = cardName(name);
  const isTaken = existing.some((card) => [card.name, ...card.aliases].some((each) => each.trim() === shown));
  if (shown !== '' && isTaken) return '已经有这个人';
  if (!canSave) return '人物数据读取不完整，暂时不能确认是否重名。';
  if (name !== '' && shown === '') return `「${name}」不是人名`;
  return name.length > NAME_MAX ? '名字需要 1–12 字' : '';
}

/** Makes a card of the fixed sections for a new character. */
export function AddCharacterDrawer(props: AddCharacterDrawerProps) {
  const { bookTitle, base, existing, canSave, onClose, onAdded } = props;
  const [fields, setFields] = useUnsaved(null, `new-character/${base.id}`, BLANK);
  const { name, role, tier } = fields;
  const [busy, setBusy] = useState(false);
  const confirm = useDrawerConfirmState();
  const [trimmedName, roleText] = [name.trim(), role.trim()];
  const error = nameError(trimmedName, existing, canSave);

  const isDirty = trimmedName !== '' || roleText !== '' || tier !== 'support';

  const close = async () => {
    if (busy) return;
    const mayClose =
      !isDirty ||
      (await confirm.ask({
        title: '放弃刚填的内容？',
        message: '还没有添加这个人物，关闭会丢失表单内容。',
        danger: true,
        okText: '放弃并关闭',
        cancelText: '继续填写',
      }));
    if (!mayClose) return;
    setFields(BLANK);
    onClose();
  };
  const add = async () => {
    const { showToast, handleError } = useApp.getState();
    const template = newCharacterContent(roleText);
    setBusy(true);
    try {
      const entry = await invoke('knowledge:entry-create', {
        baseId: base.id,
        title: trimmedName,
        category: 'character',
        content: template,
        tags: [TIER_LABEL[tier]],
      });
      const title = entry.title || trimmedName;
      const shown = cardName(title);
      const body = entry.content || template;
      setFields(BLANK);
      showToast('ok', `已添加「${shown}」`);
      onAdded({
        key: `entry:${entry.id}:0`,
        name: shown,
        aliases: [],
        tier,
        roleText,
        fields: cardFields(body, true),
        body,
        source: { kind: 'entry', entryId: entry.id, entryTitle: title, index: 0, multi: false },
      });
    } catch (failure) {
      handleError(failure);
    } finally {
      setBusy(false);
    }
  };
  const canAdd = !busy && trimmedName !== '' && error === '' && roleText.length <= ROLE_MAX;
  const addByKey = (event: KeyboardEvent) => {
    if (canAdd && isEnterSubmit(event)) void add();
  };
  return (
    <Drawer
      title="添加人物"
      subtitle={`《${bookTitle}》· 写进设定集「${base.name}」`}
      size="sm"
      dismissible={!busy}
      confirm={confirm}
      onClose={() => void close()}
      footer={
        <>
          <Button disabled={busy} onClick={() => void close()}>
            取消
          </Button>
          <Button variant="primary" busy={busy} disabled={!canAdd} onClick={() => void add()}>
            添加
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        <TextField
          label="名字 *"
          placeholder="1–12 字"
          maxLength={NAME_MAX}
          autoFocus
          error={error}
          value={name}
          onChange={(next) => setFields({ ...fields, name: next })}
          onKeyDown={addByKey}
        />
        <TextField
          label="定位一句话"
          placeholder="选填，最多 40 字"
          maxLength={ROLE_MAX}
          value={role}
          onChange={(next) => setFields({ ...fields, role: next })}
          onKeyDown={addByKey}
        />
        <div className={styles.group}>
          <span>分级</span>
          <ChipGroup label="分级">
            {TIER_ORDER.map((each) => (
              <Chip key={each} pressed={each === tier} onClick={() => setFields({ ...fields, tier: each })}>
                {TIER_LABEL[each]}
              </Chip>
            ))}
          </ChipGroup>
        </div>
        <Dim>会新建一条「人物」设定，按人物卡模板留好九个段，以后在「改这张卡」里补。</Dim>
      </div>
    </Drawer>
  );
}

import { type ReactNode, useEffect, useReducer, useSyncExternalStore } from 'react';
import { modelRefOf } from '../../common/model-ref';
import { useBookProfile } from '../book/book-state';
import { useApp } from '../state/app-store';
import { assistantCachePrice, assistantPrice, useChatModels } from '../state/chat-models';
import {
  getServerRecommendationVersion,
  loadGlobalRoutes,
  modelKey,
  type RouteStage,
  routeStageLabel,
  subscribeGlobalRoutes,
  subscribeServerRecommended,
  withStageRoute,
} from '../state/model-routes';
import { describeFollow, describeStageModel, stageModelState } from '../state/stage-model';
import { assistantDisplayText } from '../state/wording';
import { ModelPicker } from '../widgets/ModelPicker';
import styles from './StageModelPicker.module.css';

interface StageModelPickerProps {
  workspaceId: string;
  stage: RouteStage;
  label?: string;
  /** Shows what the model is and costs, too. */
  prominent?: boolean;
  disabled?: boolean;
  /** A last line under the picker. */
  note?: ReactNode;
  /** Leads to the settings when absent. */
  onAdd?: () => void;
}

const openSettings = () => useApp.getState().setRoute('settings');

/** Which assistant does one stage of a book's work. The choice is the book's own and stays on this computer. */
export function StageModelPicker({
  workspaceId,
  stage,
  label,
  prominent,
  disabled,
  note,
  onAdd = openSettings,
}: StageModelPickerProps) {
  const stageName = routeStageLabel(stage);
  const [{ modelRoutes }, saveProfile] = useBookProfile(workspaceId);
  const { models, defaultModel, loading } = useChatModels();
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => subscribeGlobalRoutes(redraw), []);
  useSyncExternalStore(subscribeServerRecommended, getServerRecommendationVersion);

  const usable = models.map(({ ref }) => ref);
  const state = stageModelState(stage, modelRoutes, loadGlobalRoutes(), usable, defaultModel);
  const keyOf = (ref: typeof defaultModel) => (ref ? modelKey(ref) : '');
  const modelOf = (key: string) => models.find(({ ref }) => modelKey(ref) === key);
  const defaultKey = keyOf(defaultModel);
  const serving = modelOf(keyOf(state.ref));
  const { globalRef, recommendedRef } = state;
  const routed = globalRef
    ? { key: modelKey(globalRef), title: `全局「${stageName}」的分工` }
    : recommendedRef
      ? { key: modelKey(recommendedRef), title: `系统推荐的「${stageName}」助手`, label: '推荐' }
      : undefined;

  const pick = (key: string) => {
    const ref = modelRefOf(key);
    if (ref) saveProfile({ modelRoutes: withStageRoute(modelRoutes, stage, ref) });
  };

  return (
    <div className={styles.field}>
      <span className={styles.label}>{label ?? `${stageName}用的助手`}</span>
      <ModelPicker
        models={models}
        value={keyOf(state.ref)}
        defaultKey={defaultKey}
        routed={routed}
        loading={loading}
        disabled={disabled}
        prefer="down"
        prominent={prominent}
        heading={{ title: `${stageName}用哪个助手`, hint: '本书 · 只存在这台电脑上' }}
        triggerTitle={`点击更换。选定后这本书的「${stageName}」都用它（和「助手分工」是同一份设置）`}
        follow={{
          label: describeFollow(stage, state, modelOf(defaultKey)?.name),
          hint: `本书不单独指定「${stageName}」的助手`,
          active: !modelRoutes?.[stage],
          onPick: () => saveProfile({ modelRoutes: withStageRoute(modelRoutes, stage, null) }),
        }}
        onChange={pick}
        onAdd={onAdd}
      />
      {models.length > 0 && (
        <p className={state.missing ? styles.warning : styles.note}>{describeStageModel(stage, state)}</p>
      )}
      {prominent && serving && (
        <div className={styles.note}>
          <p>{assistantDisplayText(serving.description || '暂无简介')}</p>
          <p>{assistantPrice(serving.pricing, serving.managed)}</p>
          {serving.pricing && <p>{assistantCachePrice(serving.pricing)}</p>}
          {serving.pricing && <p>实际积分消耗随输入、输出和缓存用量变化。</p>}
        </div>
      )}
      {note && <div className={styles.note}>{note}</div>}
    </div>
  );
}

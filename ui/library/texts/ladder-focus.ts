/** Which axes of growth a book has, by its direction or its genre. */

export interface LadderAxis {
  readonly key: 'power' | 'resource' | 'wealth' | 'status' | 'relation';
  /** The heading of the axis in the ladder's file. */
  readonly heading: string;
  /** Whether the book is about this axis. */
  readonly main: boolean;
  /** What the section is to cover. */
  readonly note: string;
}

export interface LadderFocus {
  readonly summary: string;
  readonly axes: readonly LadderAxis[];
}

const MAIN = true;
const MINOR = false;

const POWER = (main: boolean, system: string, note: string): LadderAxis => ({
  key: 'power',
  heading: `力量体系：${system}`,
  main,
  note,
});

const RES = (note: string): LadderAxis => ({ key: 'resource', heading: '资源', main: true, note });

const WEALTH = (
  main: boolean,
  note = '币值锚（几样东西的价格量级）、收入来源、大额开销、与资源的换算',
): LadderAxis => ({ key: 'wealth', heading: '财富', main, note });

const STATUS = (
  main: boolean,
  note = '身份 / 职级 / 层级，各层的特权与限制、晋升途径、称谓',
): LadderAxis => ({ key: 'status', heading: '社会地位', main, note });

const REL = (
  main: boolean,
  note = '关键关系的类型、信任与亏欠、随阶段的变化（谁和谁、从什么关系走到什么关系）',
): LadderAxis => ({ key: 'relation', heading: '人际关系', main, note });

/** By the id of a built-in plan preset. */
export const LADDER_FOCUS: Readonly<Record<string, LadderFocus>> = {
  fantasy: {
    summary: '玄幻：以修炼体系与资源为主轴，财富 / 地位 / 关系为辅',
    axes: [
      POWER(MAIN, '修炼境界', '境界划分、突破条件与代价、同阶战力参照，越级战斗要凭什么、付出什么'),
      RES('功法、丹药、灵材、兵器和秘境名额，各对应哪几个境界，怎么得到、谁在抢'),
      WEALTH(MINOR),
      STATUS(MINOR, '家族、宗门与帝国里的身份层级，各层能进的地方、能拿的供奉和要尽的义务'),
      REL(MINOR),
    ],
  },
  immortal: {
    summary: '仙侠：修行规则 + 宗门层级 + 群像关系为主轴',
    axes: [
      POWER(MAIN, '修行境界', '各境界的寿元、神通与突破条件，心魔、天劫、道伤这些代价怎么落到人身上'),
      RES('灵石、丹药、法宝、灵脉与洞府名额，各对应哪几个境界，宗门按什么规矩分配'),
      STATUS(MAIN, '杂役、外门、内门、真传到长老的层级，各层的资源份例、门规约束和晋升考核'),
      REL(MAIN, '师徒、同门、道侣与仇家之间的恩义和因果，各人所求的道怎样让关系变化'),
      WEALTH(MINOR),
    ],
  },
  urban: {
    summary: '都市：以财富、社会地位、人脉为主轴；「力量」写成专业能力的等级',
    axes: [
      WEALTH(MAIN),
      STATUS(MAIN, '从职场新人到行业决策者的位置变化，每一层能调动什么、要对谁负责、靠什么成果晋升'),
      POWER(MINOR, '专业能力', '专业能力分几级，每一级能独立解决什么问题，升级要经过哪些项目、花多少时间'),
      RES('客户、渠道、资质、团队和关键信息，各支撑哪个阶段的事业，怎么拿到、会被谁抢走'),
      REL(MAIN, '合伙人、上下级、对手与家人之间的信任和利益，随事业的成败怎样变化'),
    ],
  },
  science: {
    summary: '科幻：核心假设的技术等级 + 资源（能源 / 材料 / 算力）+ 文明与组织层级',
    axes: [
      POWER(MAIN, '技术等级', '核心假设推到哪一级技术，每一级的能力上限、验证条件、代价和社会后果'),
      RES('能源、材料、算力与数据，各支撑哪一级技术，产地和配给掌握在谁手里'),
      STATUS(MAIN, '个人权限、组织职级与文明层级，每一层能接触什么信息、作什么决定、受什么约束'),
      REL(MINOR),
      WEALTH(MINOR),
    ],
  },
  mystery: {
    summary: '悬疑：以线索 / 真相的层级、人物关系（信任与嫌疑）、身份权限为主轴',
    axes: [
      POWER(MAIN, '推理层级', '真相分几层，揭开每一层需要哪些证据，此刻谁知道到哪一层、谁信了假的'),
      RES('证据、证词、档案与技术手段，各能打开真相的哪一层，取得时要冒什么风险'),
      REL(MAIN, '信任与嫌疑的变化：谁在隐瞒、为什么隐瞒，哪条证据会让关系翻转'),
      STATUS(MINOR, '调查者的身份与权限，每一级能查什么、不能碰什么，越权会有什么后果'),
    ],
  },
  rules: {
    summary: '怪谈：规则层级与副本难度为主轴；资源是道具 / 信息',
    axes: [
      POWER(MAIN, '规则层级', '规则分几层，哪些可以验证、怎样验证，违反每一层规则会受什么惩罚'),
      RES('道具与信息各在哪一层副本有用，能用几次，取得时要冒什么险'),
      REL(MAIN, '同伴之间的信任、隐瞒与交换，谁为谁付过代价，与诡异存在有过什么约定'),
    ],
  },
  apocalypse: {
    summary: '末世：物资、据点、武力三条线并进',
    axes: [
      POWER(MAIN, '武力与异能', '武力与异能分几级，各能对付哪一级威胁，升级要耗什么、会留下什么隐患'),
      RES('食物、水、药品、燃料、武器与种子的存量和消耗速度，各支撑据点到哪个规模'),
      STATUS(MAIN, '从单人藏身到聚落首领的位置变化，每一层要养活多少人、守住多大的地方、定什么规矩'),
      REL(MAIN, '队友的信任、分工与亏欠，与其他幸存者势力是交易、同盟还是对抗'),
      WEALTH(MINOR, '灾变后的硬通货是什么，一天口粮、一盒药、一把武器怎样互换，价格随灾情怎样变'),
    ],
  },
  farming: {
    summary: '种田：家产（财富）、生产技术、乡里地位、邻里关系',
    axes: [
      WEALTH(MAIN, '家产从几亩地、几百文写起：粮价工价作锚，每一季的收入、开销和结余'),
      RES('田地、种子、农具、牲口、人手与销路，各支撑多大的产业，受什么季节和年景限制'),
      POWER(MINOR, '生产技术', '种植、加工与经营的手艺分几级，每一级能提高多少收成，要几季才学得会'),
      STATUS(MAIN, '从外来户到乡里说得上话的人，每一层在族里、村里和官府面前的体面与限制'),
      REL(MAIN, '家人、邻里、族老与买卖对象之间的帮衬、计较和人情往来怎样变化'),
    ],
  },
  romance: {
    summary: '言情：关系的亲密阶段、双方的社会地位 / 家境；通常没有力量体系',
    axes: [
      REL(MAIN, '从陌生、熟悉、暧昧、确认到磨合与稳定，每个阶段由哪件事推动、还卡着什么心结'),
      STATUS(MAIN, '双方的职业、家境与圈子，各自的上升，以及身份差距给感情带来的具体阻碍'),
      WEALTH(MINOR),
    ],
  },
  ancient: {
    summary: '古言：身份品阶与关系为主轴，家底与势力为辅',
    axes: [
      STATUS(MAIN, '嫡庶、品阶、诰命与官职的层级，各层的礼制、份例和限制，靠什么晋位、因什么跌落'),
      REL(MAIN, '夫妻、婆媳、姐妹、君臣与盟友之间的恩怨和利害，在哪个阶段结盟、在哪个阶段反目'),
      WEALTH(MINOR, '嫁妆、田庄、铺面与月例的家底，几样日常用度的价格，人情往来的大额开销'),
      RES('可用的人手、消息、信物与外家势力，各在哪个位份用得上，动用一次要还什么人情'),
    ],
  },
};

/** By the ladder key of a genre without a built-in plan preset. */
export const GENRE_LADDER_FOCUS: Readonly<Record<string, LadderFocus>> = {
  qihuan: {
    summary: '奇幻：魔法 / 职业等级与资源为主轴，队伍与族群关系同样重要',
    axes: [
      POWER(MAIN, '魔法 / 职业等级', '魔法或职业分几级，力量从哪里来、施展要付什么代价、每一级的上限在哪里'),
      RES('魔材、卷轴、装备、契约与情报，各对应哪几级，出在哪片地域、被谁把持'),
      REL(MAIN, '队友之间的分工与信任，各族群对主角的态度从戒备到接纳或敌对的变化'),
      STATUS(MINOR, '冒险者等级、爵位或神殿位阶，各层能接的委托、能进的地方和要守的誓言'),
      WEALTH(MINOR),
    ],
  },
  wuxia: {
    summary: '武侠：武功境界、江湖地位与恩怨关系为主轴',
    axes: [
      POWER(MAIN, '武功境界', '内力、招式与身法分几层，以江湖上公认的高手作参照，精进要花的时间、机缘与代价'),
      STATUS(MAIN, '从无名之辈到一派之主的江湖名望，每一层别人怎样称呼、给什么面子、盯上什么'),
      REL(MAIN, '师门、恩人、仇家与知己之间的恩怨，哪一桩在哪个阶段结下、怎样了结'),
      RES('秘籍、兵器、伤药与消息，各能助到哪一层武功，下落何处、有谁在争'),
      WEALTH(MINOR),
    ],
  },
  xitong: {
    summary: '系统：系统等级与积分 / 奖励为主轴，叠加题材的轴为辅',
    axes: [
      POWER(MAIN, '系统等级与能力', '系统分几级，每级解锁哪些功能，升级条件是什么，能力有什么上限与冷却'),
      RES('积分、奖励、道具与抽取机会，各对应哪一级任务，怎样得到、怎样消耗、失败扣什么'),
      WEALTH(MINOR),
      STATUS(MINOR),
      REL(MINOR),
    ],
  },
  wuxian: {
    summary: '无限流：强化等级与积分为主轴，队伍关系为辅',
    axes: [
      POWER(MAIN, '强化等级', '血统、技能与装备分几级强化，每一级能应付哪种难度的副本，有什么上限与副作用'),
      RES('积分、道具与副本情报，各能换到哪一级强化，副本里怎样挣、失败会扣多少'),
      REL(MAIN, '队友的分工、信任与伤亡，与其他队伍是合作、交易还是竞争，谁欠谁一条命'),
      STATUS(MINOR, '从新人到资深者的位置，各层知道多少空间的规矩，有什么权限和义务'),
    ],
  },
  lishi: {
    summary: '历史：官职地位、财力兵力与关系为主轴；「力量」写成技术与军事',
    axes: [
      STATUS(MAIN, '从白身到官职爵位的层级，合乎当时的铨选、军功或科举途径，各层管多大地方、受谁节制'),
      WEALTH(MAIN, '以米价、军饷和田产作锚，写明岁入、养兵养士的开销与亏空怎样填补'),
      RES('粮草、铁料、马匹、工匠与人才，各支撑多大的地盘和多少兵力，从哪里来、要多久'),
      REL(MAIN, '君臣、同僚、世家与部属之间的利益和忠诚，随势力消长怎样变化'),
      POWER(MINOR, '技术与军事', '工艺与军制分几级改进，每一级需要的材料、工匠和时间，能带来多大的优势'),
    ],
  },
  kuaichuan: {
    summary: '快穿：技能与积分为主轴，跨世界的羁绊为辅；每个世界的身份重写',
    axes: [
      POWER(MAIN, '技能与积分等级', '带得走的技能分几级，各要多少积分，在不同世界里受什么限制'),
      RES('积分、道具与原身留下的资源，哪些能带走、哪些只在当前世界有用'),
      REL(MAIN, '跨世界的羁绊怎样延续，每个世界里与关键人物的关系从哪里起步、在哪里了结'),
      STATUS(MINOR, '每个世界重新给出的身份，它的处境、能调动的人和事，以及不能露出的破绽'),
    ],
  },
  wenyu: {
    summary: '文娱：名气与作品为主轴，财富与行业人脉为辅',
    axes: [
      STATUS(MAIN, '从素人到行业顶尖的咖位，每一层能接的项目、有的话语权和要承受的审视'),
      POWER(MAIN, '作品与才华', '创作与表演的能力分几级，每一级拿得出什么样的作品，要补哪些功课'),
      WEALTH(MINOR, '片酬、版权、分成与商务的价格量级，制作和团队的开销，赔了要怎么还'),
      REL(MAIN, '经纪人、搭档、前辈、对手与观众的关系，随每部作品的成败怎样变化'),
      RES('曝光机会、平台资源、制作班底与版权，各支撑哪个阶段的作品，靠什么换来'),
    ],
  },
};

export const FREE_FOCUS: LadderFocus = {
  summary: '自由规划：按简介判断哪几条轴是主轴，没有的轴整段不写',
  axes: [
    POWER(MAIN, '成长体系', '主角靠什么变强，分几个阶段，每个阶段的门槛、代价和同阶参照'),
    RES('这本书里人们争夺的资源，各对应哪几个阶段，怎么得到、稀缺到什么程度'),
    WEALTH(MINOR),
    STATUS(MINOR),
    REL(MINOR),
  ],
};

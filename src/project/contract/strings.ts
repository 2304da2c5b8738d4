/** The project client's texts, and how it writes money. */

const LANGUAGES = ['en', 'es', 'ja'] as const;
export type VantleLang = (typeof LANGUAGES)[number];

/** In the same order as `LANGUAGES`. */
const TEXTS = {
  appName: ['Quib Vantle', 'Quib Vantle', 'Quib Vantle'],
  openOrCreate: [
    'Open or create a project to get started.',
    'Abre o crea un proyecto para comenzar.',
    'プロジェクトを開くか作成してください。',
  ],
  openProject: ['Open Project', 'Abrir proyecto', 'プロジェクトを開く'],
  newProject: ['New Project', 'Nuevo proyecto', '新規プロジェクト'],
  recentProjects: ['Recent Projects', 'Proyectos recientes', '最近のプロジェクト'],
  projectPath: ['Project Path', 'Ruta del proyecto', 'プロジェクトパス'],
  create: ['Create', 'Crear', '作成'],
  open: ['Open', 'Abrir', '開く'],
  cancel: ['Cancel', 'Cancelar', 'キャンセル'],
  browse: ['Browse...', 'Explorar...', '参照...'],
  folder: ['Folder...', 'Carpeta...', 'フォルダ...'],
  working: ['Working...', 'Trabajando...', '処理中...'],
  connectingToServer: ['Connecting to server...', 'Conectando al servidor...', 'サーバーに接続中...'],
  cannotConnect: ['Cannot connect to quibnet', 'No se puede conectar a quibnet', 'quibnetに接続できません'],
  cannotConnectHelp: [
    'Make sure quibnet is running locally:',
    'Asegúrate de que quibnet esté ejecutándose localmente:',
    'quibnetがローカルで実行されていることを確認してください:',
  ],
  retryConnection: ['Retry Connection', 'Reintentar conexión', '再接続'],
  selectFile: ['Select a file to edit', 'Selecciona un archivo para editar', '編集するファイルを選択'],
  settings: ['Settings', 'Configuración', '設定'],
  terminal: ['Terminal', 'Terminal', 'ターミナル'],
  newTerminal: ['New Terminal', 'Nueva terminal', '新規ターミナル'],
  files: ['Files', 'Archivos', 'ファイル'],
  noProjectOpen: ['No project open', 'Sin proyecto abierto', 'プロジェクト未選択'],
  connect: ['Connect', 'Conectar', '接続'],
  reconnecting: ['Reconnecting...', 'Reconectando...', '再接続中...'],
  changed: ['changed', 'cambios', '変更'],
  searchFiles: ['Search files...', 'Buscar archivos...', 'ファイルを検索...'],
  projectNotFound: [
    'Project folder no longer exists',
    'La carpeta del proyecto ya no existe',
    'プロジェクトフォルダが見つかりません',
  ],
  failedToOpen: ['Failed to open project', 'Error al abrir el proyecto', 'プロジェクトを開けませんでした'],
  failedToCreate: ['Failed to create project', 'Error al crear el proyecto', 'プロジェクトを作成できませんでした'],
} satisfies Record<string, [en: string, es: string, ja: string]>;
export type VantleStringTable = Record<keyof typeof TEXTS, string>;

export const stringsDef = {
  defaultLang: 'en',
  langs: LANGUAGES,
  /** Texts needed before the others have loaded. */
  criticalKeys: ['appName', 'openOrCreate', 'connectingToServer'],
} as const satisfies { defaultLang: VantleLang; langs: unknown; criticalKeys: (keyof VantleStringTable)[] };

/** Falls back to English for unsupported languages. */
export function loadStringTable(language: string): VantleStringTable {
  const column = Math.max(0, LANGUAGES.indexOf(language as VantleLang));
  return Object.fromEntries(Object.entries(TEXTS).map(([key, texts]) => [key, texts[column]])) as VantleStringTable;
}

export function formatCurrency(amount: number, currency = '$'): string {
  const prefix = currency === '$' ? currency : `${currency} `;
  return prefix + (Number.isFinite(amount) ? amount : 0).toFixed(2);
}
